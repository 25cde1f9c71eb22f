import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { endWithApplication } from '../util/childProcesses.ts';
import { isRecord } from '../util/isRecord.ts';
import { parseJson } from '../util/parseJson.ts';
import { within } from '../util/within.ts';

const SELFTEST_PROBES = 9;
const SELFTEST_TIMEOUT_MS = 15_000;
const MAX_SELFTEST_OUTPUT = 64 * 1024;

/** Results by the executable's digest. Each executable is tested once in a run of the application. */
const verdicts = new Map<string, Promise<boolean>>();

/** Has the executable test its own sandbox. Resolves with whether that holds, and never rejects. */
export async function scriptSandboxVerified(
  path: string,
  log: (line: string) => void,
): Promise<boolean> {
  const content = await readFile(path).catch(() => undefined);
  if (!content) return false;
  const digest = createHash('sha256').update(content).digest('hex');
  const verdict = verdicts.get(digest) ?? runSelftest(path, digest, log);
  verdicts.set(digest, verdict);
  return verdict;
}

async function runSelftest(
  path: string,
  digest: string,
  log: (line: string) => void,
): Promise<boolean> {
  const { code, stdout } = await outputOf(path);
  const hasPassed = code === 0 && selftestPassed(stdout);
  const result = hasPassed ? 'passed' : 'FAILED';
  log(`[ComputerUse] script sandbox selftest ${result} sha=${digest.slice(0, 12)} exit=${code}`);
  return hasPassed;
}

/** The self-test's output and exit code. There is no code if it didn't end by itself in time. */
async function outputOf(path: string): Promise<{ code: number | null; stdout: string }> {
  let stdout = '';
  try {
    const child = spawn(path, ['selftest'], { env: {}, stdio: ['ignore', 'pipe', 'ignore'] });
    endWithApplication(child, 'SIGKILL');
    child.stdout?.setEncoding('utf8').on('data', (text: string) => {
      if (stdout.length < MAX_SELFTEST_OUTPUT) stdout += text;
    });
    const closed = await within(SELFTEST_TIMEOUT_MS, once(child, 'close'));
    if (!closed) {
      child.on('error', () => {}).kill('SIGKILL');
      child.stdout?.destroy();
    }
    return { code: closed?.[0] ?? null, stdout };
  } catch {
    return { code: null, stdout };
  }
}

/** Whether the output ends with a report by which the sandbox stopped every attempt to get out. */
export function selftestPassed(output: string): boolean {
  const report = parse(output.trim().split('\n').at(-1));
  const { probes, network_outbound_denied, fds_open_after_close, env_foreign, js } = report;
  const engine = parse(js);
  return (
    isRecord(probes) &&
    Object.keys(probes).length >= SELFTEST_PROBES &&
    Object.values(probes).every((result) => typeof result === 'number' && result !== 0) &&
    network_outbound_denied === true &&
    Array.isArray(fds_open_after_close) &&
    fds_open_after_close.length === 0 &&
    env_foreign === 0 &&
    engine.frozen_object_prototype === true &&
    engine.frozen_global === true &&
    engine.strict_write_throws === true &&
    engine.wasm_absent === true
  );
}

function parse(text: unknown): Record<string, unknown> {
  const value = typeof text === 'string' && parseJson(text);
  return isRecord(value) ? value : {};
}
