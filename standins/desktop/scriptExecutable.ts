import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { writeProgram } from './program.ts';

/**
 * An executable that runs a script with no sandbox at all, so that it can also misbehave. The script
 * is the body of an async function; `desktop` holds the calls that it can make.
 */
export class ScriptExecutable {
  readonly #dir = mkdtempSync(join(tmpdir(), 'hub-script-'));
  readonly path = join(this.#dir, 'desktop-script');

  constructor() {
    writeProgram(this.path, import.meta.url, 'runScript()');
  }

  [Symbol.dispose](): void {
    rmSync(this.#dir, { recursive: true });
  }
}

const send = (message: object) => process.stdout.write(`${JSON.stringify(message)}\n`);

/** The report of a sandbox that works. */
const SELFTEST_REPORT = {
  probes: Object.fromEntries(Array.from({ length: 9 }, (_, i) => [`probe${i}`, -1])),
  network_outbound_denied: true,
  fds_open_after_close: [],
  env_foreign: 0,
  js: JSON.stringify({
    frozen_object_prototype: true,
    frozen_global: true,
    strict_write_throws: true,
    wasm_absent: true,
  }),
};

/** What the executable does: it runs the script that comes with the first line. */
export async function runScript(): Promise<void> {
  if (process.argv[2] === 'selftest') return void send(SELFTEST_REPORT);
  const lines = createInterface({ input: process.stdin })[Symbol.asyncIterator]();
  const receive = async () => JSON.parse((await lines.next()).value ?? '');
  let id = 0;
  const call = async (method: string, params: object = {}) => {
    send({ type: 'rpc', id: ++id, method, params });
    const { result, error } = await receive();
    if (!error) return result;
    throw Object.assign(new Error(error.message), { desktopCode: error.code });
  };
  const desktop = new Proxy({}, { get: (_, method) => call.bind(undefined, String(method)) });
  const AsyncFunction = runScript.constructor as FunctionConstructor;
  const { source } = await receive();
  try {
    const value = await new AsyncFunction('desktop', 'send', source)(desktop, send);
    send({ type: 'done', ok: true, value });
  } catch (cause) {
    const { message, stack, desktopCode } = cause as Error & { desktopCode?: string };
    const error = { code: 'SCRIPT_ERROR', message, stack, desktop_code: desktopCode };
    send({ type: 'done', ok: false, error });
  }
}
