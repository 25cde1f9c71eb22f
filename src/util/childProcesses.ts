import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';

/** What ends the children that still run, by their ids. The id of a whole group is negative. */
const running = new Map<number, NodeJS.Signals>();

/**
 * Lets the child end with the application, also when that crashes: whoever starts a process that
 * doesn't end by itself says so here. Only a kill of the application that nobody can catch spares it.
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
      // It has ended by itself.
    }
  }
}

/** Reaches all that a child has started, if it was started `detached`: it leads a group then. */
export function signalGroup({ pid }: ChildProcess, signal: NodeJS.Signals): void {
  try {
    if (pid) process.kill(-pid, signal);
  } catch {
    // Nobody is left.
  }
}

/** Why a child without an id has none. Where file handles have run out it has no pipes either. */
export async function whySpawnFailed(child: ChildProcess): Promise<Error> {
  const [error] = await once(child, 'error');
  return error;
}
