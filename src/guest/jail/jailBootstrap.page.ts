import {
  isTooDeep,
  type JailBootstrapConfig,
  type JailOutcome,
  READY_MESSAGE_TYPE,
  type WorkerErrorCode,
} from './jailMessages.ts';

/** Runs the scripts in a worker, which can't reach this page. Never rejects. */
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
      worker.postMessage({ type: 'init', pageFacadeBundle, modelScript }, [port]);
    };
    worker.onmessage = ({ data }) => settle(toOutcome(data, config));
    worker.onerror = (event) => {
      event.preventDefault();
      const message = event.message || 'Worker execution failed';
      settle(failure('RUNTIME_ERROR', message.slice(0, maxErrorLength)));
    };
    addEventListener('message', handOver);
    postMessage({ type: READY_MESSAGE_TYPE }, '*');
  });
}

/** The worker gets these rules too. They end a request before the application's own process hears of it. */
function forbidRequests(): void {
  const meta = document.createElement('meta');
  meta.httpEquiv = 'Content-Security-Policy';
  meta.content = "default-src 'none'; script-src blob: 'unsafe-eval'; worker-src blob:";
  document.head.append(meta);
}

/** The model's script may have sent this itself. */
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
    // It is too deep to be written, or holds what JSON doesn't know.
  }
  return failure('SERIALIZATION_ERROR', 'Script return value is not JSON-serializable');
}

const failure = (errorCode: WorkerErrorCode, errorMessage: string): JailOutcome => ({
  ok: false,
  errorCode,
  errorMessage,
});
