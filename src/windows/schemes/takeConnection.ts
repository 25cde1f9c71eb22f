/** Connections that the engine opens to one server. */
const MAX_CONNECTIONS = 6;
/** A server that has begun no answer for so long mostly holds requests for news, such as long polls. */
const NEWS_AFTER_MS = 10_000;
/** Requests that a page has made together are left alone for so long: their server may just be slow. */
const PATIENCE_MS = 60_000;
const LOOK_AGAIN_MS = 1000;

interface Waiting extends Disposable {
  /** Ends the request in favour of a newer one. */
  signal: AbortSignal;
}

/** Requests that one server has not begun to answer. */
interface Queue {
  /** The oldest first. What works for its page never gives way. */
  waits: Map<AbortController, { since: number; isWork: boolean }>;
  answeredAt: number;
}

const queues = new Map<string, Queue>();

/**
 * To be held until a server begins to answer. The engine doesn't tell when a frame has gone, and what it had
 * asked for would take all connections in the end: where none is left, the oldest request for news gives way.
 */
export function takeConnection(server: string, method = 'GET'): Waiting {
  const queue = queues.get(server) ?? { waits: new Map(), answeredAt: -Infinity };
  const { waits } = queue;
  queues.set(server, queue);
  const since = performance.now();
  makeRoom(queue, since, MAX_CONNECTIONS - 1);
  const own = new AbortController();
  waits.set(own, { since, isWork: method !== 'GET' });
  // All others may be young yet, and no later request may ever come.
  const lookAgain = () => makeRoom(queue, since, MAX_CONNECTIONS + 1);
  const timer =
    waits.size > MAX_CONNECTIONS ? setInterval(lookAgain, LOOK_AGAIN_MS).unref() : undefined;
  return {
    signal: own.signal,
    [Symbol.dispose]() {
      clearInterval(timer);
      if (waits.delete(own)) queue.answeredAt = performance.now();
      if (waits.size === 0 && queues.get(server) === queue) queues.delete(server);
    },
  };
}

/** Ends the oldest request for news in favour of one that was asked at that time, if so many wait. */
function makeRoom({ waits, answeredAt }: Queue, askedAt: number, tooMany: number): void {
  const found = waits.size >= tooMany && waits.entries().find(([, { isWork }]) => !isWork);
  if (!found) return;
  const [oldest, { since }] = found;
  const now = performance.now();
  if (now - Math.max(since, answeredAt) <= NEWS_AFTER_MS) return;
  const cameTogether = askedAt - since <= NEWS_AFTER_MS;
  if (cameTogether && now - since <= PATIENCE_MS) return;
  waits.delete(oldest);
  oldest.abort(new Error('gave way to a newer request'));
}
