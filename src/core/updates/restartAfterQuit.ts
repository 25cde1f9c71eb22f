import { spawn } from 'node:child_process';
import { copyFile, open, readdir, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

/**
 * Path of the downloaded update beside the executable. It holds the process id, since several profiles may run, and
 * update, the same executable.
 */
const successorOf = (executable: string) => `${executable}.${process.pid}.new`;
/** Age of an update file that no running process can still be writing or waiting to use. */
const ABANDONED_AFTER_MS = 600_000;

/**
 * Shell script that waits for the end of the application, puts the update in its place if there is one, and starts it
 * again. It closes inherited file descriptors, which would keep the old AppImage mounted.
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
 * Copies the update beside the executable, and with `replaceNow` over it. Otherwise the script of `restartAfterQuit`
 * replaces the executable. Rejects, and leaves no file behind, if the folder can't be written.
 */
export async function layOutUpdate(
  downloadedFile: string,
  executable: string,
  { replaceNow = false } = {},
): Promise<void> {
  const file = successorOf(executable);
  console.log(`[AutoUpdater] Will manually replace ${executable} with ${downloadedFile}`);
  try {
    await copyFile(downloadedFile, file);
    await using copy = await open(file);
    await copy.chmod(0o755);
    // Without this, a power cut after the replacement could leave an empty file.
    await copy.sync();
    if (replaceNow) await rename(file, executable);
  } catch (error) {
    await rm(file, { force: true }).catch(() => {});
    throw error;
  }
}

/** Removes update files of runs that were ended before they could use them. */
export async function removeAbandonedUpdates(executable: string): Promise<void> {
  const folder = dirname(executable);
  const isUpdate = new RegExp(`^${RegExp.escape(basename(executable))}\\.\\d+\\.new$`);
  const names = await readdir(folder).catch(() => []);
  for (const name of names.filter((name) => isUpdate.test(name))) {
    const file = join(folder, name);
    try {
      if (Date.now() - (await stat(file)).mtimeMs > ABANDONED_AFTER_MS) await rm(file);
    } catch {
      // Another run has removed the file, or the user may not.
    }
  }
}

/** Starts a script that waits for the application to quit, and then starts it again. */
export function restartAfterQuit(executable: string, args: readonly string[]): void {
  const fail = (error: unknown) => console.error('Failed to schedule restart:', error);
  const words = [String(process.pid), executable, successorOf(executable), ...args];
  try {
    spawn('sh', ['-c', RESTART_SCRIPT, 'sh', ...words], { detached: true, stdio: 'ignore' })
      .on('error', fail)
      .unref();
  } catch (error) {
    fail(error);
  }
}
