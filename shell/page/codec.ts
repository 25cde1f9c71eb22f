/** Converts values to text and back, as Electron copies them between processes. Values that can't be copied throw. */
interface Codec {
  encode(value: unknown): string;
  decode(text: string): unknown;
}

/**
 * Runs in Node and, sent as source text, in pages. So it may use only its arguments and what both have. Values that
 * JSON lacks become an object whose key `$` names the kind. Real keys that begin with `$` get another one.
 */
export function createCodec(
  toBase64: (bytes: Uint8Array) => string,
  fromBase64: (text: string) => Uint8Array,
): Codec {
  type Tagged = { $?: string; v?: unknown; t?: string };
  type Views = Record<string, new (buffer: ArrayBufferLike) => unknown>;
  // Constructors are looked up by name on the global object, since the function travels as source
  // text and can't bring imports along.
  const globals = globalThis as unknown as Views & Record<string, ErrorConstructor | undefined>;
  // A Map gives "[object Map]", and cutting 8 characters in front and 1 behind leaves "Map".
  // Unlike `instanceof`, this also works for objects of another realm.
  const kindOf = (value: object) => Object.prototype.toString.call(value).slice(8, -1);
  const refuse = () => new Error('An object could not be cloned.');

  function pack(value: unknown, seen: Map<object, number>): unknown {
    switch (typeof value) {
      case 'undefined':
        return { $: 'undefined' };
      case 'bigint':
        return { $: 'bigint', v: String(value) };
      case 'number':
        if (Number.isFinite(value) && !Object.is(value, -0)) return value;
        // JSON would write -0 as 0 and NaN as null, so these go as text, which `Number` reads
        // back.
        return { $: 'number', v: Object.is(value, -0) ? '-0' : String(value) };
      case 'function':
      case 'symbol':
        throw refuse();
      case 'object':
        return value === null ? null : packObject(value, seen);
      default:
        return value;
    }
  }

  function packObject(value: object, seen: Map<object, number>): unknown {
    const known = seen.get(value);
    if (known !== undefined) return { $: 'again', v: known };
    // Numbered before its content is packed, so a circle finds its own number. In `{ list: [a, a]
    // }` the record is 0, the list 1 and `a` 2; the second `a` becomes `{ $: 'again', v: 2 }`.
    // `unpack` must note objects in this same order.
    seen.set(value, seen.size);
    if (Array.isArray(value)) {
      return Array.from(value, (item, index) =>
        index in value ? pack(item, seen) : { $: 'hole' },
      );
    }
    const kind = kindOf(value);
    if (ArrayBuffer.isView(value)) {
      // Takes only the part that the view covers: a Float64Array of two items after `subarray(1)`
      // gives 8 bytes, not 16.
      const bytes = new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
      return { $: 'bytes', t: kind, v: toBase64(bytes) };
    }
    switch (kind) {
      case 'ArrayBuffer':
        return { $: 'bytes', t: kind, v: toBase64(new Uint8Array(value as ArrayBuffer)) };
      case 'Date':
        return { $: 'date', v: Number(value) };
      case 'RegExp':
        return { $: 'pattern', v: [(value as RegExp).source, (value as RegExp).flags] };
      case 'Map':
        return {
          $: 'map',
          v: [...(value as Map<unknown, unknown>)].map((pair) =>
            pair.map((item) => pack(item, seen)),
          ),
        };
      case 'Set':
        return { $: 'set', v: [...(value as Set<unknown>)].map((item) => pack(item, seen)) };
      case 'Error': {
        // Other properties of the error, such as `cause`, are not carried over.
        const { name, message, stack } = value as Error;
        return { $: 'error', v: [name, String(message), String(stack)] };
      }
      case 'Object': {
        // Without a prototype, `__proto__` is stored as an ordinary key.
        const packed: Record<string, unknown> = Object.create(null);
        for (const [key, item] of Object.entries(value)) {
          // A real `$` becomes `$$` and `$x` becomes `$$x`, so a lone `$` can only be a tag.
          // `unpack` takes one `$` off again.
          packed[key[0] === '$' ? `$${key}` : key] = pack(item, seen);
        }
        return packed;
      }
      default:
        throw refuse();
    }
  }

  function unpack(value: unknown, seen: unknown[]): unknown {
    if (typeof value !== 'object' || value === null) return value;
    if (Array.isArray(value)) {
      // The list starts with nothing but holes; an index that is skipped below stays one.
      const list: unknown[] = new Array(value.length);
      seen.push(list);
      value.forEach((item, index) => {
        if (item?.$ !== 'hole') list[index] = unpack(item, seen);
      });
      return list;
    }
    const { $: kind, v: content, t: type = '' } = value as Tagged;
    if (kind !== undefined) return unpackTagged(kind, content, type, seen);
    const record = {};
    seen.push(record);
    for (const [key, item] of Object.entries(value)) {
      // Not by an assignment, since `__proto__` is an ordinary key here.
      Object.defineProperty(record, key[0] === '$' ? key.slice(1) : key, {
        value: unpack(item, seen),
        enumerable: true,
        configurable: true,
        writable: true,
      });
    }
    return record;
  }

  function unpackTagged(kind: string, content: unknown, type: string, seen: unknown[]): unknown {
    // Gives the value the next number. Containers are noted while still empty, before their
    // content, as `packObject` counted them; primitives took no number and are not noted.
    const note = <T>(value: T) => {
      seen.push(value);
      return value;
    };
    switch (kind) {
      case 'bigint':
        return BigInt(content as string);
      case 'number':
        return Number(content);
      case 'again':
        return seen[content as number];
      case 'date':
        return note(new Date(content as number));
      case 'pattern': {
        const [source, flags] = content as [string, string];
        return note(new RegExp(source, flags));
      }
      case 'bytes': {
        // The whole buffer is used, so `fromBase64` must return an array that fills its buffer
        // from the start.
        const { buffer } = fromBase64(content as string);
        const View = globals[type] as Views[string];
        return note(type === 'ArrayBuffer' ? buffer : new View(buffer));
      }
      case 'map': {
        const map = note(new Map());
        for (const [key, item] of content as [unknown, unknown][]) {
          // The key is unpacked before its item, as they were packed; swapping them would shift
          // the numbers that `again` refers to.
          map.set(unpack(key, seen), unpack(item, seen));
        }
        return map;
      }
      case 'set': {
        const set = note(new Set());
        for (const item of content as unknown[]) set.add(unpack(item, seen));
        return set;
      }
      case 'error': {
        const [name, message, stack] = content as [string, string, string];
        // An error with a name outside this list becomes a plain Error and keeps its message and
        // stack.
        const Kind = /^(Type|Range|Syntax|Reference|Eval|URI)Error$/.test(name) && globals[name];
        return note(Object.assign(new (Kind || Error)(message), { stack }));
      }
      // The kind `undefined` ends here, as does one that isn't known.
      default:
        return undefined;
    }
  }

  return {
    // A new map for each call: the numbers hold within one text only.
    encode: (value) => JSON.stringify(pack(value, new Map())),
    decode: (text) => unpack(JSON.parse(text), []),
  };
}

/** The codec for the main process. */
export const codec = createCodec(
  (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  // Copied, since small buffers share their memory with others.
  (text) => new Uint8Array(Buffer.from(text, 'base64')),
);
