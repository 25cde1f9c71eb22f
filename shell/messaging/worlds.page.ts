import { createWaiting } from './waiting.page.ts';

type Reference = { at: Place | null; key: string; kind: 'function' | 'promise'; id: number };
type Place = { up: Place | null; key: string };
type Packed = { references: Reference[]; value: { root: unknown } };
type Message = Packed &
  (
    | { kind: 'call'; id: number }
    | { kind: 'return'; thrown: boolean }
    | { kind: 'resolve' | 'reject'; id: number }
    | { kind: 'expose'; name: string }
  );
type Indexed = Record<string, unknown>;

/**
 * One end of the `contextBridge` between a page's own world and that of its preload scripts. Both run this code, and
 * exchange events on a node that the page doesn't know. Chromium copies an event's `detail` between worlds but drops
 * functions and promises, so these are sent as numbered references.
 *
 * The page may replace any built-in function. So those that are needed are read before the page's first script, and
 * lists are never iterated, spread or destructured.
 */
export function joinWorlds(node: EventTarget, outgoing: string, incoming: string) {
  const { dispatchEvent, addEventListener } = EventTarget.prototype;
  const { apply } = Reflect;
  const { keys, getPrototypeOf, getOwnPropertyDescriptor, defineProperty, freeze } = Object;
  const { isArray } = Array;
  /** Depth to which objects are copied, the same as Electron's. */
  const maxLevels = 1000;
  const { isView } = ArrayBuffer;
  const { toString: describe } = Object.prototype;
  const { bind } = Function.prototype;
  const { then } = Promise.prototype;
  const { get: getFrom, set: setIn } = WeakMap.prototype;
  const ObjectPrototype = Object.prototype;
  const [PagePromise, PageEvent, PageTypeError] = [Promise, CustomEvent, TypeError];
  const readDetail = getOwnPropertyDescriptor(CustomEvent.prototype, 'detail')
    ?.get as () => Message;

  const functions: Record<number, (...args: unknown[]) => unknown> = Object.create(null);
  const promises: Record<number, PromiseWithResolvers<unknown>> = Object.create(null);
  const functionIds = new WeakMap<object, number>();
  let lastId = 0;
  let answer: (Packed & { thrown: boolean }) | undefined;

  // Descriptors have no prototype, since the page may have added members to `Object.prototype`.
  const define = (target: object, key: string, value: unknown) =>
    defineProperty(target, key, {
      __proto__: null,
      value,
      enumerable: true,
      configurable: true,
      writable: true,
    } as PropertyDescriptor);

  function pack(root: unknown): Packed {
    const references: Reference[] = [];
    const refer = (at: Place | null, key: string, kind: Reference['kind'], id: number) => {
      define(references, `${references.length}`, { at, key, kind, id });
      return null;
    };
    const copy = (value: unknown, at: Place | null, key: string, depth: number): unknown => {
      if (typeof value === 'function') return refer(at, key, 'function', idOf(value));
      if (typeof value !== 'object' || value === null) return value;
      if (depth > maxLevels) throw new PageTypeError('An object could not be cloned.');
      if (value instanceof PagePromise) return refer(at, key, 'promise', follow(value));
      const list = isArray(value);
      // Chromium copies bytes, dates, maps, files and the like.
      if (!list && (isView(value) || apply(describe, value, []) !== '[object Object]'))
        return value;
      const result: object = list ? [] : {};
      const names = keys(value);
      if (list) (result as unknown[]).length = value.length;
      const here = { up: at, key };
      for (let i = 0; i < names.length; i += 1) {
        const name = names[i] as string;
        define(result, name, copy((value as Indexed)[name], here, name, depth + 1));
      }
      return result;
    };
    return { value: { root: copy(root, null, 'root', 0) }, references };
  }

  function unpack({ value, references }: Packed): unknown {
    const find = (place: Place | null): Indexed =>
      place ? (find(place.up)[place.key] as Indexed) : value;
    for (let i = 0; i < references.length; i += 1) {
      const { at, key, kind, id } = references[i] as Reference;
      define(find(at), key, kind === 'function' ? standInFor(id) : awaitPromise(id));
    }
    return value.root;
  }

  function idOf(value: object): number {
    const known = apply(getFrom, functionIds, [value]) as number | undefined;
    if (known) return known;
    lastId += 1;
    apply(setIn, functionIds, [value, lastId]);
    functions[lastId] = value as (...args: unknown[]) => unknown;
    return lastId;
  }

  function follow(promise: Promise<unknown>): number {
    lastId += 1;
    const id = lastId;
    const settle = (kind: 'resolve' | 'reject') => (value: unknown) => {
      const { value: copy, references } = pack(value);
      post({ kind, id, value: copy, references });
    };
    apply(then, promise, [settle('resolve'), settle('reject')]);
    return id;
  }

  function awaitPromise(id: number): Promise<unknown> {
    return new PagePromise((resolve, reject) => {
      promises[id] = { resolve, reject } as PromiseWithResolvers<unknown>;
    });
  }

  /** A function that calls the other world's. It is bound, so that the page sees native code. */
  function standInFor(id: number) {
    const callOther = (...args: unknown[]) => {
      const outer = answer;
      answer = undefined;
      try {
        const { value, references } = pack(args);
        post({ kind: 'call', id, value, references });
        const given = answer as typeof outer;
        if (!given) throw new PageTypeError('An object could not be cloned.');
        const result = unpack(given);
        if (given.thrown) throw result;
        return result;
      } finally {
        answer = outer;
      }
    };
    return apply(bind, callOther, []);
  }

  function post(detail: Message): void {
    apply(dispatchEvent, node, [
      new PageEvent(outgoing, { __proto__: null, detail } as CustomEventInit),
    ]);
  }

  function answerCall(id: number, args: Packed): void {
    let packed: Packed;
    let thrown = false;
    try {
      const run = functions[id] as (...args: unknown[]) => unknown;
      packed = pack(apply(run, undefined, unpack(args) as unknown[]));
    } catch (error) {
      packed = pack(error);
      thrown = true;
    }
    post({ kind: 'return', thrown, value: packed.value, references: packed.references });
  }

  function freezeAll(value: unknown): unknown {
    if (typeof value !== 'object' || value === null) return value;
    if (!isArray(value) && getPrototypeOf(value) !== ObjectPrototype) return value;
    const names = keys(value);
    for (let i = 0; i < names.length; i += 1) freezeAll((value as Indexed)[names[i] as string]);
    return freeze(value);
  }

  const receive = (event: Event) => {
    // Null if the other side has sent something that can't be copied.
    const message = apply(readDetail, event, []) as Message | null;
    if (!message) return;
    switch (message.kind) {
      case 'call':
        return answerCall(message.id, message);
      case 'return':
        answer = message;
        return;
      case 'expose':
        defineProperty(globalThis, message.name, {
          __proto__: null,
          value: freezeAll(unpack(message)),
          enumerable: true,
        } as PropertyDescriptor);
        return;
      default: {
        const waiting = promises[message.id];
        delete promises[message.id];
        waiting?.[message.kind](unpack(message));
      }
    }
  };
  apply(addEventListener, node, [incoming, receive]);

  return (name: string, api: unknown) => {
    const { value, references } = pack(api);
    post({ kind: 'expose', name, value, references });
  };
}

/** Waits in the page's own world for the preload script to connect. Runs first. */
export function awaitPreload(secret: string, waitName: string): void {
  const wait = createWaiting();
  document.addEventListener(
    secret,
    (event) => {
      event.stopImmediatePropagation();
      const node = (event as MouseEvent).relatedTarget as EventTarget;
      joinWorlds(node, 'to-preload', 'to-page')(waitName, wait);
    },
    { once: true, capture: true },
  );
}
