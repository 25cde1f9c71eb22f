import type { ChildProcess } from 'node:child_process';
import { endWithApplication, signalGroup } from '../../util/childProcesses.ts';

const groupLeaders = new WeakSet<ChildProcess>();

/** Whether a child has started and not ended yet. */
export const isRunning = (child: ChildProcess) =>
  child.pid !== undefined && child.exitCode === null && child.signalCode === null;

/** Signals the whole process group of a running group leader, otherwise the child alone. */
export function signalChild(child: ChildProcess, signal: NodeJS.Signals): void {
  if (groupLeaders.has(child) && isRunning(child)) signalGroup(child, signal);
  else child.kill(signal);
}

/** Ends a child by SIGTERM, and by SIGKILL if it still runs after 3 seconds. */
export function stopChild(child: ChildProcess): Promise<void> {
  if (!isRunning(child)) return Promise.resolve();
  return new Promise((resolve) => {
    const timer = setTimeout(() => {
      signalChild(child, 'SIGKILL');
      resolve();
    }, 3000);
    child.once('exit', () => {
      clearTimeout(timer);
      resolve();
    });
    signalChild(child, 'SIGTERM');
  });
}

/** Makes an ssh end with the application. Otherwise it would keep a port open that leads to the host. */
export function trackChild(child: ChildProcess, leadsGroup: boolean): void {
  // Emitted, for example, when a signal can't be sent.
  child.on('error', () => {});
  endWithApplication(child, 'SIGTERM', { group: leadsGroup });
  if (leadsGroup) groupLeaders.add(child);
}
