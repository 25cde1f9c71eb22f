import { spawn } from 'node:child_process';
import { copyFile, open, readdir, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

/** The update beside its executable. Each run has its own: another profile may be updated from the same file. */
const successorOf = (executable: string) => `${executable}.${process.pid}.new`;
/** Longer than any copy goes without a write, or a restart without an end of the run before. */
const ABANDONED_AFTER_MS = 600_000;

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
 * Lays the update beside the executable, whose place it takes at the next restart, or right away. Fails,
 * and leaves nothing behind, where that can't be: the application is still there to say so.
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
    // A power cut after the replacement would leave an empty file.
    await copy.sync();
    if (replaceNow) await rename(file, executable);
  } catch (error) {
    await rm(file, { force: true }).catch(() => {});
    throw error;
  }
}

/** Removes what copies have left that were broken off, by a shutdown for instance. */
export async function removeAbandonedUpdates(executable: string): Promise<void> {
  const folder = dirname(executable);
  const isUpdate = new RegExp(`^${RegExp.escape(basename(executable))}\\.\\d+\\.new$`);
  const names = await readdir(folder).catch(() => []);
  for (const name of names.filter((name) => isUpdate.test(name))) {
    const file = join(folder, name);
    try {
      if (Date.now() - (await stat(file)).mtimeMs > ABANDONED_AFTER_MS) await rm(file);
    } catch {
      // Another run was faster, or the folder isn't the user's.
    }
  }
}

/** Leaves a script behind that starts the application again once it has quit. */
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
