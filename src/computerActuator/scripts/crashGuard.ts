import { type ChildProcess, spawn } from 'node:child_process';

/**
 * Kills a script's process group as soon as the application has crashed: a script that loops doesn't notice
 * that its pipes are closed. Returns what ends the guard.
 */
export function guardAgainstCrash(groupId: number): () => void {
  // Its input ends with the application, however that ends.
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
  // Where file handles have run out there is none.
  guard.stdin?.on('error', () => {});
  return () => guard.kill('SIGKILL');
}
