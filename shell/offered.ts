import { EventEmitter } from 'node:events';

/** Names that the runtime itself asks any object for. */
const ASKED_BY_RUNTIME = new Set(['then', 'toJSON', 'constructor', 'domain', 'asymmetricMatch']);

function refuse(message: (key: string) => Error): object {
  return new Proxy(EventEmitter.prototype, {
    get(target, key, receiver) {
      if (typeof key === 'symbol' || key in target || ASKED_BY_RUNTIME.has(key) || key[0] === '_') {
        return Reflect.get(target, key, receiver);
      }
      throw message(key);
    },
  });
}

/**
 * Base of everything that poses as a part of Electron: a member that isn't offered throws and names
 * itself, so that nobody takes silence for success.
 */
export class Offered extends EventEmitter {
  constructor() {
    super();
    this.setMaxListeners(0);
  }
}
Object.setPrototypeOf(
  Offered.prototype,
  refuse((key) => new Error(`The stand-in shell doesn't offer "${key}" here`)),
);

const gone = Object.create(
  refuse(() => new TypeError('Object has been destroyed')),
  { isDestroyed: { value: () => true } },
);

/** From now on every member but `isDestroyed` and the event methods throws, as in Electron. */
export function markDestroyed(object: Offered): void {
  Object.setPrototypeOf(object, gone);
}

/** A module of Electron that is a plain record: what isn't in it throws as well. */
export function offer<T extends object>(name: string, members: T): T {
  return new Proxy(members, {
    get(target, key, receiver) {
      if (typeof key === 'symbol' || key in target || ASKED_BY_RUNTIME.has(key)) {
        return Reflect.get(target, key, receiver);
      }
      throw new Error(`The stand-in shell doesn't offer "${name}.${key}"`);
    },
  });
}

/** To be called by a member that the other platforms lack. */
export function onlyOn(platforms: NodeJS.Platform[], member: string): void {
  if (!platforms.includes(process.platform)) throw new TypeError(`${member} is not a function`);
}

/** An event whose default the application may prevent. */
export function preventable() {
  return {
    defaultPrevented: false,
    preventDefault() {
      this.defaultPrevented = true;
    },
  };
}
