import { spawn } from 'node:child_process';
import { chmod, copyFile, rename, rm } from 'node:fs/promises';

/** The file that starts the application: an AppImage, from outside, is a single one. */
const executable = () => process.env.APPIMAGE || process.execPath;
const successor = () => `${executable()}.${process.pid}.new`;

/**
 * Waits for the application's end and starts it again, on the update if there is one. What an
 * AppImage's own runtime has left open would keep its old files mounted for ever.
 */
const RESTART_SCRIPT = `
pid=$1 executable=$2 successor=$3
shift 3
while kill -0 "$pid" 2>/dev/null; do sleep 0.5; done
if [ -e "$successor" ]; then mv -f "$successor" "$executable" || rm -f "$successor"; fi
close='
for fd in /proc/$$/fd/*; do
  fd=\${fd##*/}
  if [ "$fd" -gt 2 ] && { [ "$BASH_VERSION" ] || [ "$fd" -le 9 ]; }; then eval "exec $fd>&-"; fi
done
exec "$@"'
exec "$(command -v bash || echo sh)" -c "$close" sh "$executable" "$@"
`;

/**
 * Lays the update beside the executable, whose place it takes at the next restart. Fails, and leaves
 * nothing behind, where that can't be: the application is still there to say so.
 */
export async function layOutUpdate(downloadedFile: string): Promise<void> {
  const file = successor();
  console.log(`[AutoUpdater] Will manually replace ${executable()} with ${downloadedFile}`);
  try {
    await copyFile(downloadedFile, file);
    await chmod(file, 0o755);
  } catch (error) {
    await rm(file, { force: true }).catch(() => {});
    throw error;
  }
}

/** Puts the update in the executable's place, whole or not at all. */
export async function replaceExecutable(downloadedFile: string): Promise<void> {
  await layOutUpdate(downloadedFile);
  await rename(successor(), executable());
}

/** Leaves a script behind that starts the application again once it has quit. */
export function restartAfterQuit(args: readonly string[]): void {
  const fail = (error: unknown) => console.error('Failed to schedule restart:', error);
  const words = [String(process.pid), executable(), successor(), ...args];
  try {
    spawn('sh', ['-c', RESTART_SCRIPT, 'sh', ...words], { detached: true, stdio: 'ignore' })
      .on('error', fail)
      .unref();
  } catch (error) {
    fail(error);
  }
}
