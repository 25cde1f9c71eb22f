import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Chromium, Forwarder } from '../shell/testing/index.ts';
import { Hub } from './hub.ts';

const RUNS = 5;

/** Measures the time from the start to the first loaded page, and compares it with Chromium and that page alone. */
export async function bench(): Promise<void> {
  const runs: Record<string, number>[] = [];
  for (let run = 0; run < RUNS; run++) {
    const hub = await Hub.start();
    const phases = await hub.ask('startupPhases');
    const page = (await hub.ask('pages')).find(({ url }) => url.startsWith('https:'));
    const bare = await startBare(page?.url ?? '');
    runs.push({ ...phases, 'bare Chromium': bare, 'times as long': phases.all / bare });
    await hub.quit();
  }
  for (const phase of Object.keys(runs[0] ?? {})) {
    const times = runs.map((run) => run[phase] ?? 0).sort((a, b) => a - b);
    const median = times[RUNS >> 1] ?? 0;
    const text = phase === 'times as long' ? `${median.toFixed(1)}   ` : `${median.toFixed(0)} ms`;
    console.log(`  ${phase.padEnd(24)} ${text.padStart(9)}`);
  }
}

async function startBare(url: string): Promise<number> {
  const userData = mkdtempSync(join(tmpdir(), 'bare-'));
  const proxyPort = await new Forwarder().listen();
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
  const loaded = new Promise<void>((resolve) => page.on('Page.loadEventFired', () => resolve()));
  page.post('Page.navigate', { url });
  await loaded;
  const took = performance.now() - startedAt;
  await chromium.close();
  rmSync(userData, { recursive: true, force: true, maxRetries: 5 });
  return took;
}
