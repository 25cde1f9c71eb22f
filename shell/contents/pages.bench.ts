/*
 * Opens 20 pages in a fresh shell and prints what they cost: the average time to open and load
 * one, the time of an IPC round trip from its script, and the processor time of idle pages. The
 * pages share a preload script and a partition, and stay open until the end, since the idle figure
 * is divided among them. That figure is the difference of two readings of `/proc`, so the
 * benchmark needs Linux.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { ipcMain, type WebContents, WebContentsView } from 'electron';
import { startShell } from '../../test/shell.ts';
import { state } from '../testing/index.ts';

const PAGES = 20;
const CALLS = 1_000;
const IDLE_MS = 5_000;
/** Unit in which Linux counts processor time. */
const TICK_MS = 10;

/** Measures what pages cost: to open, to exchange messages with, and when idle. */
export async function bench(): Promise<void> {
  const { userData, stop } = await startShell();
  const preload = join(userData, 'preload.js');
  writeFileSync(
    preload,
    `const { contextBridge, ipcRenderer } = require('electron');
     contextBridge.exposeInMainWorld('invoke', () => ipcRenderer.invoke('call'));
     contextBridge.exposeInMainWorld('ask', () => ipcRenderer.sendSync('ask'));`,
  );
  ipcMain.handle('call', () => 1);
  ipcMain.on('ask', (event) => {
    event.returnValue = 1;
  });
  const print = (name: string, value: number, unit: string) =>
    console.log(`  ${name.padEnd(32)} ${value.toFixed(2).padStart(8)} ${unit}`);

  const pages: WebContents[] = [];
  const startedAt = performance.now();
  for (let opened = 0; opened < PAGES; opened += 1) {
    const page = new WebContentsView({ webPreferences: { preload, partition: 'bench' } });
    await page.webContents.loadURL('data:text/html,<p>Page</p>');
    pages.push(page.webContents);
  }
  print('a new page with its first load', (performance.now() - startedAt) / PAGES, 'ms');

  const [page] = pages;
  // The clock runs inside the page, so the cost of `executeJavaScript` itself stays out.
  const each = (call: string) =>
    page?.executeJavaScript(`(async () => {
      const startedAt = performance.now();
      for (let call = 0; call < ${CALLS}; call += 1) await ${call};
      return performance.now() - startedAt;
    })()`);
  print('a message and its answer', (await each('invoke()')) / CALLS, 'ms');
  print('a synchronous one', (await each('ask()')) / CALLS, 'ms');

  // One second lets the work of the calls die down before the first reading.
  await setTimeout(IDLE_MS / 5);
  const before = processorTime();
  await setTimeout(IDLE_MS);
  // With 20 pages and 5 s, 300 ms of processor time give 300 / 20 / 5 = 3.
  print(
    'an idle page',
    (processorTime() - before) / PAGES / (IDLE_MS / 1000),
    'ms of processor a second',
  );
  for (const each of pages) each.close();
  await stop();
}

/** Processor time of Chromium with all its processes, in milliseconds. */
function processorTime(): number {
  const parents = new Map<number, { parent: number; ticks: number }>();
  for (const pid of readdirSync('/proc').filter((name) => /^\d+$/.test(name))) {
    try {
      // The process's name, in brackets, may contain spaces.
      const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)?.split(' ') ?? [];
      // Counted after the name, field 0 is the state, 1 the parent, and 11 and 12 are the ticks in
      // user and system mode.
      const [parent, user, system] = [fields[1], fields[11], fields[12]].map(Number);
      parents.set(Number(pid), { parent: parent ?? 0, ticks: (user ?? 0) + (system ?? 0) });
    } catch {
      // The process has ended meanwhile.
    }
  }
  // Climbs from parent to parent until it meets the engine. Process 1 ends the climb, and so does
  // a parent that isn't in the map, which counts as 0.
  const belongs = (pid: number): boolean =>
    pid === state.engine?.pid || (pid > 1 && belongs(parents.get(pid)?.parent ?? 0));
  const own = [...parents].filter(([pid]) => belongs(pid));
  return own.reduce((sum, [, { ticks }]) => sum + ticks, 0) * TICK_MS;
}
