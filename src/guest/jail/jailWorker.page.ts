/*
 * Restricts the worker's global scope, then runs one model script against a page object whose
 * calls leave through a message port. The globals and the console are changed before the worker
 * listens for its init message, as the scripts see the scope as it is when they start. That
 * message brings both scripts and the port, which `RemoteCalls` wraps. `execute` creates the page
 * object with its `callRpc`, compiles and awaits the script, and copies the value through JSON. An
 * error at any of these stages ends the run with that stage's code.
 */
import { atMostPerSecond } from '../../util/rateLimits.ts';
import {
  isTooDeep,
  type JailOutcome,
  type JailScripts,
  type WorkerErrorCode,
} from './jailMessages.ts';

type CallRpc = (method: string, params?: unknown) => Promise<unknown>;
type CreatePageFacade = (services: { callRpc: CallRpc }) => unknown;
type ModelFunction = (page: unknown, console: Console) => Promise<unknown>;

/**
 * This constructor isn't a global, so it is taken from an asynchronous function. It compiles
 * source text to a function whose body may use `await`.
 */
const AsyncFunction = (async () => {}).constructor as new (...source: string[]) => ModelFunction;

/**
 * Globals through which a script could keep other processes busy: further workers, the GPU, and the network,
 * which is blocked anyway.
 */
const REMOVED_GLOBALS = [
  'Worker',
  'OffscreenCanvas',
  'fetch',
  'XMLHttpRequest',
  'WebSocket',
  'WebSocketStream',
  'WebTransport',
  'EventSource',
  'FontFace',
  'BroadcastChannel',
  'importScripts',
];

const MAX_CONSOLE_LINES_PER_SECOND = 100;
const MAX_CONSOLE_LINE_LENGTH = 10_000;

/** Waits for the scripts and their port, runs them, and posts the outcome to `jailBootstrap.page.ts`. */
export function run(): void {
  removeGlobals();
  limitConsole();
  addEventListener('message', function begin({ data, ports: [port] }) {
    // Other messages are ignored and the listener stays. After the first init message it is
    // removed, so a worker serves a single run.
    if (data?.type !== 'init' || !port) return;
    removeEventListener('message', begin);
    const calls = new RemoteCalls(port);
    void execute(data, calls.callRpc).then((outcome) => {
      // Comes before the outcome is posted, so that code the script left behind, such as a timer,
      // can't start further calls.
      calls.dispose();
      postMessage(outcome);
    });
  });
}

function removeGlobals(): void {
  for (const name of REMOVED_GLOBALS) {
    // A global may be defined on a prototype of the global object, so deleting it from
    // `globalThis` alone could leave it readable.
    for (let owner = globalThis; owner; owner = Object.getPrototypeOf(owner)) {
      Reflect.deleteProperty(owner, name);
    }
  }
}

/** Bound before a script can replace `slice`. */
const cut: (text: string, start: number, end: number) => string = Function.prototype.call.bind(
  String.prototype.slice,
);

function lineOf(parts: unknown[]): string {
  let line = '';
  // Stops converting parts once the line is long enough. With three parts of 6,000 characters the
  // line has 12,001 after the second, the third is never converted, and the cut leaves 10,000.
  for (let i = 0; i < parts.length && line.length < MAX_CONSOLE_LINE_LENGTH; i++) {
    if (i > 0) line += ' ';
    try {
      // Throws for an object without a prototype, or if the object's own `toString` throws.
      // Logging mustn't end the script.
      line += String(parts[i]);
    } catch {
      line += '[object Object]';
    }
  }
  return cut(line, 0, MAX_CONSOLE_LINE_LENGTH);
}

/** Limits console output, since each line passes through the main process. */
function limitConsole(): void {
  // One budget for all console methods together. It is asked before the text is built, so dropped
  // lines cost no conversion.
  const mayLog = atMostPerSecond(MAX_CONSOLE_LINES_PER_SECOND);
  const methods = console as unknown as Record<string, (...parts: unknown[]) => unknown>;
  for (const [name, log] of Object.entries(methods)) {
    methods[name] = (...parts) => {
      if (mayLog()) log(lineOf(parts));
    };
  }
  // The browser would report such rejections on the console by itself, past the wrapped methods.
  addEventListener('unhandledrejection', (event) => event.preventDefault());
}

/** Calls that the Hub page carries out for the script. */
class RemoteCalls {
  #port: MessagePort;
  #pending = new Map<number, PromiseWithResolvers<unknown>>();
  #lastId = 0;
  #isOver = false;

  constructor(port: MessagePort) {
    this.#port = port;
    port.addEventListener('message', ({ data }) => this.#receive(data));
    // Needed because `addEventListener`, unlike `onmessage`, doesn't start the port's delivery.
    port.start();
  }

  callRpc: CallRpc = (method, params) => {
    const answer = this.#call(method, params);
    // Avoids an unhandled rejection when the script ignores the answer.
    answer.catch(() => {});
    // The script gets the original promise, so it still sees a rejection if it awaits the call.
    return answer;
  };

  /** Open calls never settle after this. */
  dispose(): void {
    this.#isOver = true;
    this.#pending.clear();
  }

  /**
   * As the method is asynchronous, the errors thrown here, and those for `params` that can't be
   * cloned, reach the script as rejections.
   */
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

  #receive({ id, ok, value, error }: { id: number; ok: unknown; value: unknown; error: unknown }) {
    const call = this.#pending.get(id);
    // Drops second answers, unknown ids and answers that arrive after `dispose` has cleared the
    // map. Answers may come in any order, as the id finds the call.
    if (!call) return;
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
    // The final line break ends a comment in the last line.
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
  // Has to be handled before `copyOf`, which treats a value without JSON text as an error. A
  // returned function still fails there.
  if (value === undefined) return { ok: true };
  try {
    return { ok: true, value: copyOf(value) };
  } catch (error) {
    return failure('SERIALIZATION_ERROR', `${NO_JSON}: ${errorText(error, String(error))}`);
  }
}

/**
 * Calling `eval` as a property of `globalThis` runs the bundle in the global scope, where it can't
 * see this module's variables.
 */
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

/**
 * The copy holds plain JSON data only: a `Date` becomes text, `NaN` becomes null and undefined
 * properties vanish. Cycles and `BigInt` values make `stringify` throw. The depth is checked on
 * the copy, which can't contain cycles.
 */
function copyOf(value: unknown): unknown {
  const text = JSON.stringify(value);
  if (text === undefined) throw new TypeError(NO_JSON);
  const copy = JSON.parse(text);
  if (isTooDeep(copy)) throw new TypeError('it is nested too deeply');
  return copy;
}

const nonEmptyText = (value: unknown) => (typeof value === 'string' && value ? value : undefined);

/**
 * `Object` turns null and undefined into an empty object, so reading `message` works for them too.
 * Throwing the text 'no' gives 'no', and throwing null gives the fallback.
 */
const errorText = (error: unknown, fallback: string) =>
  nonEmptyText(Object(error).message) ?? nonEmptyText(error) ?? fallback;

const failure = (errorCode: WorkerErrorCode, errorMessage: string): JailOutcome => ({
  ok: false,
  errorCode,
  errorMessage,
});
