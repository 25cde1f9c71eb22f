import type { JailOutcome, JailScripts, WorkerErrorCode } from './jailMessages.ts';

type CallRpc = (method: string, params?: unknown) => Promise<unknown>;
type CreatePageFacade = (services: { callRpc: CallRpc }) => unknown;
type ModelFunction = (page: unknown, console: Console) => Promise<unknown>;

const AsyncFunction = (async () => {}).constructor as new (...source: string[]) => ModelFunction;

/** Waits for the scripts and the port, runs them, and tells the bootstrap how that ended. */
export function run(): void {
  addEventListener('message', function begin({ data, ports: [port] }) {
    if (data?.type !== 'init' || !port) return;
    removeEventListener('message', begin);
    const calls = new RemoteCalls(port);
    void execute(data, calls.callRpc).then((outcome) => {
      calls.end();
      postMessage(outcome);
    });
  });
}

/** What the Hub page does for the script. Neither side trusts the other's messages. */
class RemoteCalls {
  #port: MessagePort;
  #pending = new Map<number, PromiseWithResolvers<unknown>>();
  #lastId = 0;
  #isOver = false;

  constructor(port: MessagePort) {
    this.#port = port;
    port.addEventListener('message', ({ data }) => this.#receive(data));
    port.start();
  }

  callRpc: CallRpc = (method, params) => {
    const answer = this.#call(method, params);
    // A script may leave an answer unheard.
    answer.catch(() => {});
    return answer;
  };

  /** Calls that are still open never settle. */
  end(): void {
    this.#isOver = true;
    this.#pending.clear();
  }

  async #call(method: unknown, params: unknown): Promise<unknown> {
    if (this.#isOver) throw new Error('Script execution has already finished');
    if (typeof method !== 'string' || !method) {
      throw new TypeError('callRpc: method must be a non-empty string');
    }
    const id = ++this.#lastId;
    const call = Promise.withResolvers<unknown>();
    this.#pending.set(id, call);
    this.#port.postMessage({ type: 'rpc', id, method, params });
    return call.promise;
  }

  #receive(message: unknown): void {
    const { type, id, ok, value, error } = Object(message);
    const call = this.#pending.get(id);
    if (type !== 'rpc-result' || !call) return;
    this.#pending.delete(id);
    if (ok) call.resolve(value);
    else call.reject(new Error(nonEmptyText(Object(error).message) ?? 'RPC call failed'));
  }
}

async function execute(
  { pageFacadeBundle, modelScript = '' }: JailScripts,
  callRpc: CallRpc,
): Promise<JailOutcome> {
  let page: unknown;
  try {
    page = await createFacade(pageFacadeBundle, callRpc);
  } catch (error) {
    return failure('FACADE_ERROR', errorText(error, 'Failed to initialize pageFacadeBundle'));
  }
  let script: ModelFunction;
  try {
    // The last line may be a comment.
    script = new AsyncFunction('page', 'console', `'use strict';\n${modelScript}\n`);
  } catch (error) {
    return failure('SYNTAX_ERROR', errorText(error, 'Failed to compile modelScript'));
  }
  let value: unknown;
  try {
    value = await script(page, console);
  } catch (error) {
    return failure('RUNTIME_ERROR', errorText(error, 'Script execution failed'));
  }
  if (value === undefined) return { ok: true };
  try {
    return { ok: true, value: copyOf(value) };
  } catch (error) {
    return failure('SERIALIZATION_ERROR', `${NO_JSON}: ${errorText(error, String(error))}`);
  }
}

async function createFacade(bundle: string, callRpc: CallRpc): Promise<unknown> {
  // biome-ignore lint/security/noGlobalEval: a global script whose last expression is what counts
  const createPageFacade: CreatePageFacade = globalThis.eval(bundle);
  if (typeof createPageFacade !== 'function') {
    throw new Error('pageFacadeBundle must evaluate to a createPageFacade function');
  }
  const page = await createPageFacade({ callRpc });
  if ((typeof page !== 'object' && typeof page !== 'function') || page === null) {
    throw new Error('createPageFacade({callRpc}) must return a valid page facade');
  }
  return page;
}

const NO_JSON = 'script return value is not JSON-serializable';

function copyOf(value: unknown): unknown {
  const text = JSON.stringify(value);
  if (text === undefined) throw new TypeError(NO_JSON);
  return JSON.parse(text);
}

const nonEmptyText = (value: unknown) => (typeof value === 'string' && value ? value : undefined);

const errorText = (error: unknown, fallback: string) =>
  nonEmptyText(Object(error).message) ?? nonEmptyText(error) ?? fallback;

const failure = (errorCode: WorkerErrorCode, errorMessage: string): JailOutcome => ({
  ok: false,
  errorCode,
  errorMessage,
});
