/** Connections that Chromium opens to one server. */
const MAX_CONNECTIONS = 6;
/** After so long without any answer, the requests that a server holds are mostly long polls. */
const POLLING_AFTER_MS = 10_000;
/** Longer time for requests that a page has made together, since their server may just be slow. */
const POLLING_TOGETHER_AFTER_MS = 60_000;
const CHECK_INTERVAL_MS = 1000;

interface Connection extends Disposable {
  /** Aborts the request in favour of a newer one. */
  signal: AbortSignal;
}

/** Requests to one server that it hasn't begun to answer. */
interface Queue {
  /** GET requests with the time at which they were made, the oldest first. Only these may be long polls. */
  gets: Map<AbortController, number>;
  others: Set<AbortController>;
  answeredAt: number;
}

const queues = new Map<string, Queue>();

/**
 * Call this before each request to a plug-in's server, and dispose of the result once the answer has begun. Chromium
 * doesn't tell when a frame has gone, and its long polls would use up all connections in time: when none is left, the
 * oldest long poll is aborted.
 */
export function takeConnection(server: string, method = 'GET'): Connection {
  const queue = queues.get(server) ?? { gets: new Map(), others: new Set(), answeredAt: -Infinity };
  const { gets, others } = queue;
  queues.set(server, queue);
  const madeAt = performance.now();
  const own = new AbortController();
  if (method === 'GET') gets.set(own, madeAt);
  else others.add(own);
  const makeRoom = () => abortLongPoll(queue, madeAt);
  makeRoom();
  // The other requests may still be too new to abort, so they are checked again later.
  const timer =
    sizeOf(queue) > MAX_CONNECTIONS ? setInterval(makeRoom, CHECK_INTERVAL_MS).unref() : undefined;
  return {
    signal: own.signal,
    [Symbol.dispose]() {
      clearInterval(timer);
      if (gets.delete(own) || others.delete(own)) queue.answeredAt = performance.now();
      if (sizeOf(queue) === 0 && queues.get(server) === queue) queues.delete(server);
    },
  };
}

const sizeOf = ({ gets, others }: Queue) => gets.size + others.size;

/** Aborts the oldest GET request for one that was made at `madeAt`, if more wait than there are connections. */
function abortLongPoll(queue: Queue, madeAt: number): void {
  const { gets, answeredAt } = queue;
  const [oldest] = gets;
  if (!oldest || sizeOf(queue) <= MAX_CONNECTIONS) return;
  const [request, since] = oldest;
  const patience = madeAt - since > POLLING_AFTER_MS ? POLLING_AFTER_MS : POLLING_TOGETHER_AFTER_MS;
  if (performance.now() - Math.max(since, answeredAt) <= patience) return;
  gets.delete(request);
  request.abort(new Error('gave way to a newer request'));
}
