/**
 * Code for a page that spies on scripts in its world. It replaces built-in functions, and records their arguments and
 * callers. `told()` returns what is new since its last call.
 */
export const SPY_SCRIPT = `(() => {
  const { apply, construct, ownKeys, getOwnPropertyDescriptor: find, defineProperty } = Reflect;
  const [add, sourceOf, NativeError] = [Set.prototype.add, Function.prototype.toString, Error];
  const define = (owner, name, how) =>
    defineProperty(owner, name, { __proto__: null, configurable: true, ...how });
  const seen = new Set();
  let isNoting = false;

  const textOf = (thing) => {
    if (typeof thing === 'function') return apply(sourceOf, thing, []);
    return typeof thing === 'object' ? '' : String(thing);
  };
  const describe = (thing) => {
    if (typeof thing !== 'object' || !thing) return textOf(thing);
    let text = '';
    for (const key of ownKeys(thing)) text += String(key) + textOf(find(thing, key)?.value);
    return text;
  };
  const note = (...things) => {
    if (isNoting) return;
    isNoting = true;
    let text = new NativeError().stack;
    for (const thing of things) text += describe(thing);
    apply(add, seen, [text]);
    isNoting = false;
  };

  const watch = (owner) => {
    for (const key of ownKeys(owner)) {
      const { get, value = get, configurable, writable } = find(owner, key);
      if (!configurable || typeof value !== 'function') continue;
      if (typeof key === 'symbol' || key === 'constructor') continue;
      const watched = function (...args) {
        note(this, ...args);
        return new.target ? construct(value, args, new.target) : apply(value, this, args);
      };
      define(owner, key, get ? { get: watched } : { value: watched, writable });
    }
  };
  const kinds = [
    ...[Array, String, RegExp, Promise, Number, Uint8Array, ArrayBuffer, DataView, Map, Event],
    ...[EventTarget, AbortSignal, DOMException, MessagePort, MessageEvent, PublicKeyCredential],
  ];
  for (const kind of kinds) watch(kind.prototype);
  for (const owner of [...kinds, Object, Reflect, JSON, Math, Date]) watch(owner);

  const NativePromise = Promise;
  define(Promise.prototype, 'constructor', { get() { note(this); return NativePromise; } });
  for (const name of ['then', 'ok', 'result', 'type', 'id', 'errorName', '0']) {
    define(Object.prototype, name, {
      get() { note(this); },
      set(value) {
        note(this, value);
        define(this, name, { value, writable: true, enumerable: true });
      },
    });
  }
  for (const name of ['Promise', 'Proxy', 'DOMException', 'TypeError', 'Uint8Array', 'DataView']) {
    const trap = (...made) => { note(...made[1]); return construct(...made); };
    window[name] = new Proxy(window[name], { __proto__: null, construct: trap });
  }
  window.told = () => {
    const news = [...seen];
    seen.clear();
    return news;
  };
})()`;
