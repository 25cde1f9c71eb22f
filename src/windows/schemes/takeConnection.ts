/** One less than the connections that the engine opens to a server. */
const MAX_WAITING = 5;
/** A request that waits longer is mostly one for news. */
const NEWS_AFTER_MS = 10_000;

interface Waiting extends Disposable {
  /** Ends the request in favour of a newer one. */
  signal: AbortSignal;
}

/** By server, those that have waited longest first. */
const waiting = new Map<string, Map<AbortController, number>>();

/**
 * To be held until a server begins to answer. The engine doesn't tell when a frame has gone, and what it had
 * asked for would take all connections in the end: where none is left, the oldest request for news gives way.
 */
export function takeConnection(origin: string): Waiting {
  const others = waiting.get(origin) ?? new Map<AbortController, number>();
  waiting.set(origin, others);
  const now = performance.now();
  const [[oldest, since] = []] = others;
  if (oldest && since !== undefined && others.size >= MAX_WAITING && now - since > NEWS_AFTER_MS) {
    others.delete(oldest);
    oldest.abort(new Error('gave way to a newer request'));
  }
  const own = new AbortController();
  others.set(own, now);
  return {
    signal: own.signal,
    [Symbol.dispose]() {
      others.delete(own);
      if (others.size === 0 && waiting.get(origin) === others) waiting.delete(origin);
    },
  };
}
