import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const folder = join(dirname(fileURLToPath(import.meta.url)), '..', 'node_modules', 'electron');
/** A developer's own build, named as Electron's package wants it. */
const distFolder = process.env.ELECTRON_OVERRIDE_DIST_PATH || join(folder, 'dist');

/** Written after a try to fetch Electron that failed. */
const failureMark = `${distFolder}.failed`;
const DAY_MS = 86_400_000;

const onLinux = process.platform === 'linux';
const isRoot = process.getuid?.() === 0;
const isHeadless = process.env.ELECTRON_OZONE_PLATFORM_HINT === 'headless';
const hasDisplay = !onLinux || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** Electron's executable, if it is installed. */
export function electronPath() {
  const named = join(folder, 'path.txt');
  const name = existsSync(named) ? readFileSync(named, 'utf8').trim() : 'electron';
  const path = join(distFolder, name);
  return existsSync(path) ? path : undefined;
}

/** With a display Electron refuses to run for root. */
export const usesElectron = () =>
  (isHeadless || (hasDisplay && !isRoot)) && electronPath() !== undefined;

/**
 * The switches that Electron needs on this machine. It takes them from the command line alone: by the
 * time that the application runs, it is too late for them.
 */
export function electronSwitches() {
  if (!onLinux) return [];
  return [
    ...(isHeadless ? ['--ozone-platform=headless'] : []),
    ...(isRoot || !canSandbox() ? ['--no-sandbox'] : []),
  ];
}

/** Pages are locked in by a helper of root's, or by any user where the system lets them. */
function canSandbox() {
  const helper = join(distFolder, 'chrome-sandbox');
  if (existsSync(helper)) {
    const { uid, mode } = statSync(helper);
    if (uid === 0 && mode & 0o4000) return true;
  }
  return (
    setting('kernel/apparmor_restrict_unprivileged_userns') !== '1' &&
    setting('kernel/unprivileged_userns_clone') !== '0' &&
    setting('user/max_user_namespaces') !== '0'
  );
}

/** @param {string} name */
function setting(name) {
  const path = join('/proc/sys', name);
  return existsSync(path) ? readFileSync(path, 'utf8').trim() : undefined;
}

/**
 * The package fetches the program itself, on the project's own Node. Where the program can't be had,
 * and for root, who mostly is a container's, the stand-in shell serves.
 * @param {string} node
 */
export function installElectron(node) {
  if (electronPath() || isRoot || !(hasDisplay || isHeadless)) return;
  if (existsSync(failureMark) && Date.now() - statSync(failureMark).mtimeMs < DAY_MS) return;
  console.log('Fetching Electron, for 3 minutes at most…');
  spawnSync(node, [join(folder, 'install.js')], { stdio: 'ignore', timeout: 180_000 });
  if (electronPath()) return;
  console.log('It can’t be had now. The next try is due in a day.');
  try {
    writeFileSync(failureMark, '');
  } catch {
    // The packages may be another user's. Then each start tries anew.
  }
}
