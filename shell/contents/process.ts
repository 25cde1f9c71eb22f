import { readFileSync } from 'node:fs';
import { setTimeout } from 'node:timers/promises';
import type { Session } from '../engine/devtools.ts';
import type { Page } from '../page/page.ts';

const RETRY_MS = 10;

/** The processes found so far, by their script engine, which a page can name at once. */
const pids = new Map<string, number>();
/** Chromium traces one page at a time. */
let tracing: Promise<unknown> = Promise.resolve();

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
  const traced = tracing.then(() => pids.get(id) ?? tracePid(session));
  tracing = traced.catch(() => {});
  const pid = await traced;
  pids.set(id, pid);
  return pid;
}

/** Only the first line of a trace tells it. */
async function tracePid(session: Session): Promise<number> {
  let pid = 0;
  const stop = session.on('Tracing.dataCollected', ({ value }) => {
    const started = value.find(({ name }) => name === 'TracingStartedInBrowser');
    pid ||= started?.args.data.frames[0]?.processId ?? 0;
  });
  const completed = new Promise<void>((resolve) => {
    session.on('Tracing.tracingComplete', () => resolve());
    session.onEnd(resolve);
  });
  await startTracing(session);
  await session.send('Tracing.end');
  await completed;
  stop();
  return pid;
}

async function startTracing(session: Session): Promise<void> {
  const includedCategories = ['disabled-by-default-devtools.timeline'];
  const traceConfig = { includedCategories, excludedCategories: ['*'] };
  try {
    await session.send('Tracing.start', { transferMode: 'ReportEvents', traceConfig });
  } catch (error) {
    // A page that closed during its trace leaves it running for a moment.
    if (!(error as Error).message.includes('already been started')) throw error;
    await setTimeout(RETRY_MS);
    await startTracing(session);
  }
}

/** The application's own process and those that show pages. */
export function processMetrics(): Electron.ProcessMetric[] {
  const metrics = [metricOf(process.pid, 'Browser')];
  for (const [isolate, pid] of pids) {
    const metric = metricOf(pid, 'Tab');
    if (metric) metrics.push(metric);
    else pids.delete(isolate);
  }
  return metrics.filter((metric) => metric !== undefined);
}

function metricOf(pid: number, type: 'Browser' | 'Tab'): Electron.ProcessMetric | undefined {
  try {
    const status = readFileSync(`/proc/${pid}/status`, 'utf8');
    const kilobytes = (name: string) =>
      Number(RegExp(`^${name}:\\s+(\\d+)`, 'm').exec(status)?.[1]);
    const memory = { workingSetSize: kilobytes('VmRSS'), peakWorkingSetSize: kilobytes('VmHWM') };
    const cpu = { percentCPUUsage: 0, idleWakeupsPerSecond: 0 };
    return { pid, type, memory, cpu, creationTime: 0 };
  } catch {
    // It has ended.
    return undefined;
  }
}
