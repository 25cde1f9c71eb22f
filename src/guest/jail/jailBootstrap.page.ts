import {
  isTooDeep,
  JAIL_READY_MESSAGE_TYPE,
  type JailBootstrapConfig,
  type JailOutcome,
  type WorkerErrorCode,
} from './jailMessages.ts';

/**
 * Limits the size of all calls that the Hub page hasn't answered yet, so that a script can't flood it. A script
 * may send files that it makes up. Each call and each value in it count for more than their text, as they take
 * time to read.
 */
const MAX_OPEN_CALLS_SIZE = 40 * 1024 * 1024;
const CALL_SIZE = 4096;
const VALUE_SIZE = 64;

/** Runs the scripts in a worker, from which this page is out of reach. Never rejects. */
export function run(config: JailBootstrapConfig): Promise<JailOutcome> {
  const { pageFacadeBundle, modelScript, portMessageType, maxErrorLength, workerCode } = config;
  forbidRequests();
  const url = URL.createObjectURL(new Blob([workerCode], { type: 'text/javascript' }));
  const worker = new Worker(url);
  return new Promise((resolve) => {
    const settle = (outcome: JailOutcome) => {
      removeEventListener('message', handOver);
      worker.terminate();
      URL.revokeObjectURL(url);
      resolve(outcome);
    };
    const handOver = ({ data, ports: [port] }: MessageEvent) => {
      if (data?.type !== portMessageType || !port) return;
      removeEventListener('message', handOver);
      const { port1, port2 } = new MessageChannel();
      passCalls(port1, port);
      worker.postMessage({ type: 'init', pageFacadeBundle, modelScript }, [port2]);
    };
    worker.onmessage = ({ data }) => settle(toOutcome(data, config));
    worker.onerror = (event) => {
      event.preventDefault();
      const message = event.message || 'Worker execution failed';
      settle(failure('RUNTIME_ERROR', message.slice(0, maxErrorLength)));
    };
    addEventListener('message', handOver);
    postMessage({ type: JAIL_READY_MESSAGE_TYPE }, '*');
  });
}

/**
 * Forbids all requests by a content security policy, which the worker inherits. It refuses them before they
 * reach the main process.
 */
function forbidRequests(): void {
  const meta = document.createElement('meta');
  meta.httpEquiv = 'Content-Security-Policy';
  meta.content = "default-src 'none'; script-src blob: 'unsafe-eval'; worker-src blob:";
  document.head.append(meta);
}

/**
 * Passes calls and answers between the worker and the Hub page. The script can send anything on the worker's
 * port, but never gets the Hub page's port.
 */
function passCalls(worker: MessagePort, hub: MessagePort): void {
  const openCalls = new Map<unknown, number>();
  let openSize = 0;
  worker.onmessage = ({ data }) => {
    const { id } = Object(data);
    if (openCalls.has(id)) return;
    const size = CALL_SIZE + sizeOf(data, MAX_OPEN_CALLS_SIZE);
    if (openSize + size > MAX_OPEN_CALLS_SIZE) {
      const error = { message: 'callRpc: too many or too long calls are open' };
      return worker.postMessage({ type: 'rpc-result', id, ok: false, error });
    }
    openCalls.set(id, size);
    openSize += size;
    hub.postMessage(data);
  };
  hub.onmessage = ({ data }) => {
    const { type, id } = Object(data);
    const size = openCalls.get(id);
    if (type !== 'rpc-result' || size === undefined) return;
    openCalls.delete(id);
    openSize -= size;
    worker.postMessage(data);
  };
}

/**
 * Estimates the size of a message. Stops at the limit, which cyclic objects reach, too. Objects of the engine, such as
 * video frames, hold data that can't be counted, and are always too large.
 */
function sizeOf(message: unknown, limit: number): number {
  const rest = [message];
  let size = 0;
  while (rest.length > 0 && size <= limit) {
    const part = rest.pop();
    size += VALUE_SIZE;
    if (typeof part === 'string') size += part.length;
    else if (typeof part === 'bigint') rest.push(part.toString(16));
    else if (part instanceof ArrayBuffer) size += part.byteLength;
    else if (part instanceof Blob) size += part.size;
    // A view is sent with its whole buffer.
    else if (ArrayBuffer.isView(part)) rest.push(part.buffer);
    else if (part instanceof Error) rest.push(String(part), part.stack, part.cause);
    else if (part instanceof RegExp) rest.push(String(part));
    else if (part instanceof Map || part instanceof Set) for (const inner of part) rest.push(inner);
    else if (isPlainObject(part)) for (const key in part) rest.push(key, part[key]);
    else if (part instanceof Object && !(part instanceof Date)) return Number.POSITIVE_INFINITY;
  }
  return size;
}

const isPlainObject = (value: unknown): value is Record<string, unknown> =>
  Array.isArray(value) ||
  (value instanceof Object && Object.getPrototypeOf(value) === Object.prototype);

/** Checks the worker's message, which the model's script may have sent itself. */
function toOutcome(
  message: unknown,
  { maxResultBytes, maxErrorLength }: JailBootstrapConfig,
): JailOutcome {
  if (typeof message !== 'object' || message === null) {
    return failure('RUNTIME_ERROR', 'Invalid Worker outcome');
  }
  const { ok, value, errorCode, errorMessage } = message as Record<string, unknown>;
  if (ok !== true) {
    const code = typeof errorCode === 'string' ? errorCode : 'RUNTIME_ERROR';
    const text = String(errorMessage ?? '') || 'Script execution failed';
    return { ok: false, errorCode: code, errorMessage: text.slice(0, maxErrorLength) };
  }
  if (value === undefined) return { ok: true };
  try {
    const text = JSON.stringify(value);
    if (text.length > maxResultBytes) {
      const reason = `Script return value exceeded maximum size (${maxResultBytes} bytes)`;
      return failure('SERIALIZATION_ERROR', reason);
    }
    const copy = JSON.parse(text);
    if (!isTooDeep(copy)) return { ok: true, value: copy };
  } catch {
    // The value is nested too deeply to be written, or holds something that JSON doesn't know.
  }
  return failure('SERIALIZATION_ERROR', 'Script return value is not JSON-serializable');
}

const failure = (errorCode: WorkerErrorCode, errorMessage: string): JailOutcome => ({
  ok: false,
  errorCode,
  errorMessage,
});
