import { EventEmitter } from 'node:events';

/** Members that Node reads of any object. */
const ASKED_BY_RUNTIME = new Set(['then', 'toJSON', 'constructor', 'domain', 'asymmetricMatch']);

function refuse(errorFor: (key: string, object: object) => Error): object {
  return new Proxy(EventEmitter.prototype, {
    get(target, key, receiver) {
      if (typeof key === 'symbol' || key in target || ASKED_BY_RUNTIME.has(key) || key[0] === '_') {
        return Reflect.get(target, key, receiver);
      }
      throw errorFor(key, receiver);
    },
  });
}

const notOffered = (member: string) =>
  new Error(`The stand-in shell has no "${member}" yet. shell/electron.ts says where to add it.`);

/**
 * Base class of the parts of `electron`. A member that the shell doesn't offer throws an error with its name, rather
 * than being undefined.
 */
export class ElectronObject extends EventEmitter {
  constructor() {
    super();
    this.setMaxListeners(0);
  }
}
Object.setPrototypeOf(
  ElectronObject.prototype,
  refuse((key, object) => notOffered(`${object.constructor.name}.${key}`)),
);

const gone = Object.create(
  refuse(() => new TypeError('Object has been destroyed')),
  { isDestroyed: { value: () => true } },
);

/** Makes every member but `isDestroyed` and the event methods throw, as Electron does for destroyed objects. */
export function markDestroyed(object: ElectronObject): void {
  Object.setPrototypeOf(object, gone);
}

/** Makes a module of `electron` from a plain object. Members that the object lacks throw. */
export function electronModule<T extends object>(name: string, members: T): T {
  return new Proxy(members, {
    get(target, key, receiver) {
      if (typeof key === 'symbol' || key in target || ASKED_BY_RUNTIME.has(key)) {
        return Reflect.get(target, key, receiver);
      }
      throw notOffered(`${name}.${key}`);
    },
  });
}

/** Throws on platforms where Electron doesn't have the member. */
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

/** Makes a callback for the application that throws when it is called again, like most of Electron's. */
export function oneTime<Args extends unknown[]>(callback: (...args: Args) => void) {
  let isCalled = false;
  return (...args: Args): void => {
    if (isCalled) throw new Error('One-time callback was called more than once');
    isCalled = true;
    callback(...args);
  };
}
