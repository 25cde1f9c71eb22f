import { type ChildProcess, spawn } from 'node:child_process';

/**
 * Kills a script's process group once the application has crashed, since a script in an endless loop doesn't
 * notice that its pipes are closed. Returns the function that ends the guard.
 */
export function guardAgainstCrash(groupId: number): () => void {
  // The shell waits for the end of its input, which comes with the application's end.
  const guard: ChildProcess = spawn(
    '/bin/sh',
    ['-c', 'read -r _; kill -s KILL -- "-$0"', String(groupId)],
    {
      env: {},
      stdio: ['pipe', 'ignore', 'ignore'],
      detached: true,
    },
  );
  guard.on('error', () => {});
  // Absent if there are no file descriptors left.
  guard.stdin?.on('error', () => {});
  return () => guard.kill('SIGKILL');
}
