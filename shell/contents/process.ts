import { globSync, readFileSync } from 'node:fs';
import { setTimeout } from 'node:timers/promises';
import type { Session } from '../engine/devtools.ts';
import type { Page } from '../page/page.ts';
import { runningEngine } from '../state.ts';

/** Process ids found so far, by the id of their JavaScript engine, which a page can tell at once. */
const pids = new Map<string, number>();
/** The last search. Only one page at a time can be marked. */
let lastSearch: Promise<unknown> = Promise.resolve();

const MAX_TRIES = 20;
const RETRY_MS = 20;

/** Name of Chromium's thread that slows a page down, as far as Linux keeps it. */
const THROTTLING_THREAD = 'CPUThrottlingTh';

/** The id of a page's renderer process, known from the end of its first load. */
export class PageProcess {
  pid = 0;

  constructor(page: Page) {
    page.navigations.on('loading', async (loading) => {
      const { page: session } = page.sessions;
      if (loading || !session) return;
      const pid = await pidOf(session).catch(() => 0);
      if (!page.crashed) this.pid = pid;
    });
    page.on('crashed', () => {
      this.pid = 0;
    });
  }
}

async function pidOf(session: Session): Promise<number> {
  const { id } = await session.send('Runtime.getIsolateId');
  const found = lastSearch.then(async () => {
    let pid = pids.get(id) ?? 0;
    // On a busy machine the thread may start late, or a search before may have left it running.
    for (let tries = 0; pid === 0 && tries < MAX_TRIES; tries++) {
      if (tries > 0) await setTimeout(RETRY_MS);
      pid = await findPid(session);
    }
    return pid;
  });
  lastSearch = found.catch(() => {});
  const pid = await found;
  if (pid) pids.set(id, pid);
  return pid;
}

/**
 * Finds a page's process. The protocol doesn't tell it, so the page is slowed down for a moment, which starts a
 * thread in its process.
 */
async function findPid(session: Session): Promise<number> {
  const { processInfo } = await runningEngine().browser.send('SystemInfo.getProcessInfo');
  const renderers = processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id);
  // Left by a page that was closed during its search.
  const others = renderers.filter(isThrottled);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 2 });
  const pid = renderers.find((id) => isThrottled(id) && !others.includes(id));
  await session.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  return pid ?? 0;
}

const isThrottled = (pid: number) =>
  globSync(`/proc/${pid}/task/*/comm`).some((file) => read(file)?.startsWith(THROTTLING_THREAD));

/** Undefined if the process or the thread has ended. */
function read(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return undefined;
  }
}

/**
 * Metrics of the main process, which in Electron includes Chromium's browser process, and of the renderer processes.
 */
export function processMetrics(): Electron.ProcessMetric[] {
  const own = metricOf(process.pid, 'Browser');
  const browser = metricOf(runningEngine().pid ?? 0, 'Browser');
  if (own && browser) own.memory.workingSetSize += browser.memory.workingSetSize;
  const metrics = [own];
  for (const [isolate, pid] of pids) {
    const metric = metricOf(pid, 'Tab');
    if (metric) metrics.push(metric);
    else pids.delete(isolate);
  }
  return metrics.filter((metric) => metric !== undefined);
}

function metricOf(pid: number, type: 'Browser' | 'Tab'): Electron.ProcessMetric | undefined {
  const status = read(`/proc/${pid}/status`) ?? '';
  const kilobytes = (name: string) => Number(RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(status)?.[1]);
  const memory = { workingSetSize: kilobytes('VmRSS'), peakWorkingSetSize: kilobytes('VmHWM') };
  // A process that has ended is still listed until its parent has read its exit code, but has no memory.
  if (!memory.workingSetSize) return undefined;
  const cpu = { percentCPUUsage: 0, idleWakeupsPerSecond: 0 };
  return { pid, type, memory, cpu, creationTime: 0 };
}
