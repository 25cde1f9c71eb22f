import { app, MessageChannelMain, type ProcessMetric, type WebContents } from 'electron';
import { within } from '../../util/within.ts';
import { SCRIPT_JAIL_PORT_CHANNEL } from '../../windows/bridge/scriptJailPort.ts';
import { executeScriptWhenReady } from '../scripts/isolatedWorlds.ts';
import { buildScriptJailBootstrapCode } from './jailCode.ts';
import {
  checkedOutcome,
  failResult,
  type OutcomeLatch,
  type ScriptJailOutcome,
} from './jailOutcome.ts';
import { type JailPage, JailSpawnError, killJailProcess } from './jailPage.ts';
import type { ScriptJailPool } from './jailPool.ts';
import { resolveScriptJailTimeoutMs, type ScriptJailRequest } from './jailRequest.ts';

const MAX_SCRIPT_JAIL_RSS_KB = 512 * 1024;
/**
 * How much the browser process may grow during a run. Other pages make it grow too, so only a script that fills
 * it is ended.
 */
const MAX_GROWTH_ELSEWHERE_KB = 1024 * 1024;
const SCRIPT_JAIL_RSS_POLL_INTERVAL_MS = 200;

/** Runs the scripts in a jail page, which is closed before the outcome is returned. */
export async function runInJail(
  request: ScriptJailRequest,
  sender: WebContents,
  latch: OutcomeLatch,
  pool: ScriptJailPool,
): Promise<ScriptJailOutcome> {
  const jail = await acquireJail(pool, latch);
  if (!jail) return latch.settled;
  using teardown = new DisposableStack();
  const { page } = jail;
  teardown.defer(() => {
    if (latch.outcome) killJailProcess(page);
    pool.closeJailView(jail);
  });
  if (latch.outcome) return latch.outcome;

  teardown.defer(limitTime(resolveScriptJailTimeoutMs(request), latch));
  watchJailPage(page, latch);
  teardown.defer(limitMemory(page, latch));
  const answer = executeScriptWhenReady(page, buildScriptJailBootstrapCode(request)).then(
    checkedOutcome,
    (error) => failResult('JAIL_CRASHED', error.message),
  );
  const { port1: hubPort, port2: jailPort } = new MessageChannelMain();
  teardown.defer(() => jailPort.close());
  teardown.defer(() => hubPort.close());
  // The Hub page starts its own bookkeeping of the run when it gets its port.
  sender.postMessage(SCRIPT_JAIL_PORT_CHANNEL, { jailId: request.jailId }, [hubPort]);
  page.postMessage(SCRIPT_JAIL_PORT_CHANNEL, null, [jailPort]);
  // Without `await` the page would be closed at once.
  return await Promise.race([answer, latch.settled]);
}

/** Undefined if the run has ended meanwhile. A page that comes too late is closed. */
async function acquireJail(
  pool: ScriptJailPool,
  latch: OutcomeLatch,
): Promise<JailPage | undefined> {
  const acquisition = pool.acquireJailForRun();
  const ended = latch.settled.then(() => undefined);
  const limitMs = pool.initializationTimeoutMs;
  const jail = await within(limitMs, Promise.race([acquisition, ended]));
  if (jail) return jail;
  acquisition.then(
    (late) => pool.closeJailView(late),
    () => {},
  );
  if (latch.outcome) return undefined;
  throw new JailSpawnError(`Script jail acquisition timed out after ${limitMs}ms`);
}

function limitTime(timeoutMs: number, latch: OutcomeLatch): () => void {
  const timer = setTimeout(() => {
    latch.offer(failResult('TIMEOUT', `Script execution timed out after ${timeoutMs}ms`));
  }, timeoutMs);
  return () => clearTimeout(timer);
}

function watchJailPage(page: WebContents, latch: OutcomeLatch): void {
  const crash = (text: string) => latch.offer(failResult('JAIL_CRASHED', text));
  page.once('render-process-gone', (_event, { reason = 'unknown' }) =>
    crash(`Script jail renderer process exited (${reason})`),
  );
  page.once('destroyed', () => crash('Script jail WebContents was destroyed'));
}

function limitMemory(page: WebContents, latch: OutcomeLatch): () => void {
  const before = browserKb(app.getAppMetrics());
  const timer = setInterval(() => {
    if (page.isDestroyed()) return;
    const pid = page.getOSProcessId();
    const metrics = app.getAppMetrics();
    const own = metrics.find((metric) => metric.pid === pid)?.memory.workingSetSize ?? 0;
    // The browser process stores the blobs of all pages.
    const elsewhere = Math.max(0, browserKb(metrics) - before);
    if (own <= MAX_SCRIPT_JAIL_RSS_KB && elsewhere <= MAX_GROWTH_ELSEWHERE_KB) return;
    latch.offer(failResult('RESOURCE_LIMIT', 'Script jail exceeded memory limit (512 MB)'));
  }, SCRIPT_JAIL_RSS_POLL_INTERVAL_MS);
  return () => clearInterval(timer);
}

const browserKb = (metrics: ProcessMetric[]): number =>
  metrics.find(({ type }) => type === 'Browser')?.memory.workingSetSize ?? 0;
