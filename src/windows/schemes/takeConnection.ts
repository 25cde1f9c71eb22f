/** As many as the engine opens to a server. */
const MAX_CONNECTIONS = 6;
/** A request that waits longer is mostly one for news. */
const NEWS_AFTER_MS = 10_000;
const LOOK_AGAIN_MS = 1000;

interface Waiting extends Disposable {
  /** Ends the request in favour of a newer one. */
  signal: AbortSignal;
}

/** Since when each has waited, the longest first. What works for its page never gives way. */
type Waits = Map<AbortController, { since: number; isWork: boolean }>;

const waiting = new Map<string, Waits>();

/**
 * To be held until a server begins to answer. The engine doesn't tell when a frame has gone, and what it had
 * asked for would take all connections in the end: where none is left, the oldest request for news gives way.
 */
export function takeConnection(origin: string, method = 'GET'): Waiting {
  const waits = waiting.get(origin) ?? new Map();
  waiting.set(origin, waits);
  makeRoom(waits, MAX_CONNECTIONS - 1);
  const own = new AbortController();
  waits.set(own, { since: performance.now(), isWork: method !== 'GET' });
  // All others may be young yet, and nobody else may ever ask.
  const lookAgain = () => makeRoom(waits, MAX_CONNECTIONS + 1);
  const timer =
    waits.size > MAX_CONNECTIONS ? setInterval(lookAgain, LOOK_AGAIN_MS).unref() : undefined;
  return {
    signal: own.signal,
    [Symbol.dispose]() {
      clearInterval(timer);
      waits.delete(own);
      if (waits.size === 0 && waiting.get(origin) === waits) waiting.delete(origin);
    },
  };
}

/** Ends the oldest request for news, if so many wait. */
function makeRoom(waits: Waits, tooMany: number): void {
  const found = waits.size >= tooMany && [...waits].find(([, { isWork }]) => !isWork);
  if (!found) return;
  const [oldest, { since }] = found;
  if (performance.now() - since <= NEWS_AFTER_MS) return;
  waits.delete(oldest);
  oldest.abort(new Error('gave way to a newer request'));
}
