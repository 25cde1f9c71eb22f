import { spawn } from 'node:child_process';

const HEADLESS_SWITCHES = [
  '--ozone-platform=headless',
  '--headless',
  '--disable-gpu',
  '--no-sandbox',
];

/** Environment variable that names the update which could not take this version's place. */
export const FAILED_UPDATE = 'VMR_FAILED_UPDATE';

/**
 * Waits for the application's end, puts the update in its place and starts it. The copy is made
 * beside the executable and renamed, so that one that breaks off costs nothing but the update.
 */
const RESTART_SCRIPT = `
pid=$1 executable=$2 update=$3
shift 3
while kill -0 "$pid" 2>/dev/null; do sleep 0.5; done
if [ -n "$update" ]; then
  new="$executable.$pid.new"
  cp -f "$update" "$new" && chmod +x "$new" && mv -f "$new" "$executable" || {
    rm -f "$new"
    export ${FAILED_UPDATE}="$update"
  }
else
  sleep 3
fi
exec "$executable" "$@"
`;

export interface Restart {
  headless: boolean;
  /** Takes the place of the executable. Without one, the same version starts again. */
  downloadedFile?: string;
}

/** Leaves a script behind that starts the application again once it has quit. */
export function restartAfterQuit({ headless, downloadedFile }: Restart): void {
  const executable = process.env.APPIMAGE || process.execPath;
  if (headless) console.log('[AutoUpdater] Headless mode: Scheduling post-quit restart.');
  console.log(
    downloadedFile
      ? `[AutoUpdater] Will manually replace ${executable} with ${downloadedFile}`
      : '[AutoUpdater] No downloaded file path found, relaunching without update.',
  );
  const args = [String(process.pid), executable, downloadedFile ?? ''];
  const env = { ...process.env };
  if (headless) {
    args.push(...HEADLESS_SWITCHES);
    env.ELECTRON_OZONE_PLATFORM_HINT = 'headless';
  }
  const fail = (error: unknown) =>
    console.error('[AutoUpdater] Failed to schedule restart:', error);
  try {
    const options = { detached: true, stdio: 'ignore', env } as const;
    spawn('sh', ['-c', RESTART_SCRIPT, 'sh', ...args], options)
      .on('error', fail)
      .unref();
  } catch (error) {
    fail(error);
  }
}
