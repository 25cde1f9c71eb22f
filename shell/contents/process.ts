import { globSync, readFileSync } from 'node:fs';
import { setTimeout } from 'node:timers/promises';
import type { Session } from '../engine/devtools.ts';
import type { Page } from '../page/page.ts';
import { runningEngine } from '../state.ts';

/** The processes found so far, by their script engine, which a page can name at once. */
const pids = new Map<string, number>();
/** One page at a time, or their marks would be taken for each other's. */
let finding: Promise<unknown> = Promise.resolve();

const MAX_TRIES = 20;
const RETRY_MS = 20;

/** The thread that slows a page down, by the part of its name that the system keeps. */
const MARK = 'CPUThrottlingTh';

/** Knows which process of the system shows a page, from the end of its first load on. */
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
  const found = finding.then(async () => {
    let pid = pids.get(id) ?? 0;
    // On a busy machine the mark may come late, or still be there from the last time.
    for (let tries = 0; pid === 0 && tries < MAX_TRIES; tries++) {
      if (tries > 0) await setTimeout(RETRY_MS);
      pid = await findPid(session);
    }
    return pid;
  });
  finding = found.catch(() => {});
  const pid = await found;
  if (pid) pids.set(id, pid);
  return pid;
}

/** Nobody tells it, so the page is slowed down for a moment, which shows in its process. */
async function findPid(session: Session): Promise<number> {
  const { processInfo } = await runningEngine().browser.send('SystemInfo.getProcessInfo');
  const renderers = processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id);
  // Of a page that was closed in such a moment.
  const others = renderers.filter(isMarked);
  await session.send('Emulation.setCPUThrottlingRate', { rate: 2 });
  const pid = renderers.find((id) => isMarked(id) && !others.includes(id));
  await session.send('Emulation.setCPUThrottlingRate', { rate: 1 });
  return pid ?? 0;
}

const isMarked = (pid: number) =>
  globSync(`/proc/${pid}/task/*/comm`).some((file) => read(file)?.startsWith(MARK));

/** Nothing if the process, or that thread of it, has ended. */
function read(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return undefined;
  }
}

/** The application's own process, which in Electron is the browser's too, and those that show pages. */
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
  // A process that has ended is listed until its parent takes notice, but has no memory.
  if (!memory.workingSetSize) return undefined;
  const cpu = { percentCPUUsage: 0, idleWakeupsPerSecond: 0 };
  return { pid, type, memory, cpu, creationTime: 0 };
}
