/*
 * Times jailed script runs in a real shell and prints the medians. A Hub page is opened, its
 * `postMessage` is wrapped to note when the run's port is sent, and `run` measures from the
 * request to that moment and to the outcome. The first run meets a pool that nothing has warmed;
 * the later ones wait for it to be idle first.
 */
import { app, BrowserWindow, webContents } from 'electron';
import { startShell } from '../../../test/shell.ts';
import { getPageScriptPath } from '../../util/paths.ts';
import { SCRIPT_JAIL_PORT_CHANNEL } from '../../windows/bridge/scriptJailPort.ts';
import { ScriptJail } from './scriptJail.ts';

const RUNS = 200;

/** Measures how long a Hub page waits for its run to begin, with and without a warm page. */
export async function bench(): Promise<void> {
  const { stop } = await startShell();
  const preload = getPageScriptPath('hubBridge');
  const { webContents: page } = new BrowserWindow({ webPreferences: { preload } });
  await page.loadURL('data:text/html,<p>Hub');
  const jail = new ScriptJail();

  let portCame = 0;
  const post = page.postMessage.bind(page);
  page.postMessage = (channel, ...message) => {
    if (channel === SCRIPT_JAIL_PORT_CHANNEL) portCame = performance.now();
    post(channel, ...message);
  };
  const run = async (id: number) => {
    const request = { jailId: `${id}`, pageFacadeBundle: '() => ({})', modelScript: 'return 1' };
    const start = performance.now();
    await jail.runScriptInJail(page, request, page.mainFrame);
    return { toPort: portCame - start, toOutcome: performance.now() - start };
  };
  const print = (name: string, times: number[]) => {
    // Sorts in place, which does no harm because callers pass fresh arrays. The 199 warm times
    // give index 99, the middle one.
    const median = times.sort((a, b) => a - b)[times.length >> 1] ?? 0;
    console.log(`  ${name.padEnd(32)} ${median.toFixed(1).padStart(6)} ms`);
  };

  const cold = await run(0);
  print('to the port, cold', [cold.toPort]);
  const warm = [];
  for (let id = 1; id < RUNS; id++) {
    // Without this wait a run could begin while its page is still warming, and its time would be
    // neither cold nor warm.
    await jail.waitForScriptJailPoolIdle();
    warm.push(await run(id));
  }
  print(
    'to the port, warm',
    warm.map(({ toPort }) => toPort),
  );
  print(
    'to the outcome, warm',
    warm.map(({ toOutcome }) => toOutcome),
  );
  const { idleWarmJails } = await jail.waitForScriptJailPoolIdle();
  // The one subtracted is the Hub page, so a number above zero means that jail pages have outlived
  // their runs.
  const others = webContents.getAllWebContents().length - idleWarmJails - 1;
  console.log(`  after ${RUNS} runs: ${idleWarmJails} idle pages, ${others} others`);
  app.emit('quit');
  await stop();
}
