import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';

/** The signal that ends each running child process, by process id. The id of a process group is negative. */
const running = new Map<number, NodeJS.Signals>();

/**
 * Ends the child process when the application exits, also after an uncaught error. Call this for every child
 * that doesn't end by itself. Only a SIGKILL of the application leaves such a child running.
 */
export function endWithApplication(
  child: ChildProcess,
  signal: NodeJS.Signals = 'SIGTERM',
  { group = false } = {},
): void {
  if (child.pid === undefined) return;
  const id = group ? -child.pid : child.pid;
  if (!process.listeners('exit').includes(endRunning)) process.on('exit', endRunning);
  running.set(id, signal);
  child.once('exit', () => running.delete(id));
}

function endRunning(): void {
  for (const [id, signal] of running) {
    try {
      process.kill(id, signal);
    } catch {
      // The child has ended by itself.
    }
  }
}

/** Signals a child and all that it has started. The child must have been spawned `detached`, as leader of a group. */
export function signalGroup({ pid }: ChildProcess, signal: NodeJS.Signals): void {
  try {
    if (pid) process.kill(-pid, signal);
  } catch {
    // No process of the group is left.
  }
}

/**
 * The error of a spawn that gave a child without a process id. When file handles have run out, such a child has
 * no pipes either.
 */
export async function whySpawnFailed(child: ChildProcess): Promise<Error> {
  const [error] = await once(child, 'error');
  return error;
}
