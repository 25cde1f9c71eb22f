/*
 * Starts the Hub RUNS times, and after each start loads the same page in Chromium alone while that
 * Hub still runs. bench keeps the Hub's phases and the bare time of a run in one record, then
 * prints the median of each in milliseconds and the median ratio.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Chromium, Forwarder } from '../shell/testing/index.ts';
import { Hub } from './hub.ts';

const RUNS = 5;

/** What each measured time is printed as. */
const LABELS = {
  process: 'load the application',
  engine: 'wait for Chromium',
  server: 'wait for the language server',
  page: 'load the first page',
  all: 'all of these',
  bare: 'Chromium and the page alone',
};
type Times = Record<keyof typeof LABELS, number>;

/** Measures the time from the start to the first loaded page, and compares it with Chromium and that page alone. */
export async function bench(): Promise<void> {
  const runs: Times[] = [];
  for (let run = 0; run < RUNS; run++) {
    const hub = await Hub.start();
    const phases = await hub.ask('startupPhases');
    const page = (await hub.ask('pages')).find(({ url }) => url.startsWith('https:'));
    runs.push({ ...phases, bare: await startBare(page?.url ?? '') });
    await hub.quit();
  }
  const print = (label: string, text: string) =>
    console.log(`  ${label.padEnd(32)} ${text.padStart(9)}`);
  // With 5 runs, 5 >> 1 is 2, the third of the sorted times. map makes a new array, so sorting
  // leaves runs as it is.
  const median = (timeOf: (run: Times) => number) =>
    runs.map(timeOf).sort((a, b) => a - b)[RUNS >> 1] ?? 0;
  for (const [name, label] of Object.entries(LABELS)) {
    print(label, `${median((run) => run[name as keyof Times]).toFixed(0)} ms`);
  }
  // The ratio is taken within each run before the median, so it compares two times measured one
  // after the other. The three spaces take the place of ' ms' above.
  print('times as long as those alone', `${median((run) => run.all / run.bare).toFixed(1)}   `);
}

async function startBare(url: string): Promise<number> {
  const userData = mkdtempSync(join(tmpdir(), 'bare-'));
  const proxyPort = await new Forwarder().listen();
  // The clock starts once the folder and the proxy are ready, so that only Chromium and the page
  // count.
  const startedAt = performance.now();
  const switches = new Map([['ignore-certificate-errors', '']]);
  const screen = { width: 1280, height: 800 };
  const chromium = new Chromium({ userData, screen, proxyPort, switches });
  const { browser } = chromium.connection;
  const blank = { url: 'about:blank' };
  const { targetId } = await browser.send('Target.createTarget', blank);
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
  const page = browser.child(sessionId);
  await page.send('Page.enable');
  // Chromium sends load events only after Page.enable, and the listener is set before the
  // navigation so that a quick load isn't missed.
  const loaded = new Promise<void>((resolve) => page.on('Page.loadEventFired', () => resolve()));
  page.post('Page.navigate', { url });
  await loaded;
  const took = performance.now() - startedAt;
  await chromium.close();
  rmSync(userData, { recursive: true, force: true, maxRetries: 5 });
  return took;
}
