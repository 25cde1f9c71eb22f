import type { ChildProcess } from 'node:child_process';
import { endWithApplication, signalGroup } from '../../util/childProcesses.ts';

const groupLeaders = new WeakSet<ChildProcess>();

/** Whether a child has started and not ended yet. */
export const isRunning = (child: ChildProcess) =>
  child.pid !== undefined && child.exitCode === null && child.signalCode === null;

/** Signals all processes of a child that leads a group, as long as the group is surely its own. */
export function signalChild(child: ChildProcess, signal: NodeJS.Signals): void {
  if (groupLeaders.has(child) && isRunning(child)) signalGroup(child, signal);
  else child.kill(signal);
}

/** Ends a child, by force when it takes longer than 3 seconds. */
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

/** An ssh may not outlive the application: it would hold open a port into the host. */
export function trackChild(child: ChildProcess, leadsGroup: boolean): void {
  // A signal that can't be sent shows here.
  child.on('error', () => {});
  endWithApplication(child, 'SIGTERM', { group: leadsGroup });
  if (leadsGroup) groupLeaders.add(child);
}
