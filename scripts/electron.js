import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const folder = join(dirname(fileURLToPath(import.meta.url)), '..', 'node_modules', 'electron');
/** The folder of Electron's program. The variable is that of Electron's own package. */
const distFolder = process.env.ELECTRON_OVERRIDE_DIST_PATH || join(folder, 'dist');

/** This file's time is that of the last failed download of Electron. */
const failureMark = `${distFolder}.failed`;
const DAY_MS = 86_400_000;

const onLinux = process.platform === 'linux';
const isRoot = process.getuid?.() === 0;
const isHeadless = process.env.ELECTRON_OZONE_PLATFORM_HINT === 'headless';
const hasDisplay = !onLinux || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

/** Path of Electron's executable, or nothing if it isn't installed. */
export function electronPath() {
  const named = join(folder, 'path.txt');
  const name = existsSync(named) ? readFileSync(named, 'utf8').trim() : 'electron';
  const path = join(distFolder, name);
  return existsSync(path) ? path : undefined;
}

/** Whether the application runs on Electron. For root, Electron refuses to run with a display. */
export const usesElectron = () =>
  (isHeadless || (hasDisplay && !isRoot)) && electronPath() !== undefined;

/**
 * The switches that Electron needs on this machine. They must be on its command line, as the application's code runs
 * too late for them.
 */
export function electronSwitches() {
  if (!onLinux) return [];
  return [
    ...(isHeadless ? ['--ozone-platform=headless'] : []),
    ...(isRoot || !canSandbox() ? ['--no-sandbox'] : []),
  ];
}

/**
 * Whether Chromium can run pages in a sandbox: through a helper program with root's rights, or if Linux allows any
 * user to create namespaces.
 */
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
 * Downloads Electron's program with the script of its package. If that fails, the application runs on the stand-in
 * shell, and also for root, since root is mostly the user of a container.
 * @param {string} node
 */
export function installElectron(node) {
  if (electronPath() || isRoot || !(hasDisplay || isHeadless)) return;
  if (existsSync(failureMark) && Date.now() - statSync(failureMark).mtimeMs < DAY_MS) return;
  console.log('Downloading Electron, for up to 3 minutes…');
  spawnSync(node, [join(folder, 'install.js')], { stdio: 'ignore', timeout: 180_000 });
  if (electronPath()) return;
  console.log('Electron couldn’t be downloaded. The next attempt is in a day.');
  try {
    writeFileSync(failureMark, '');
  } catch {
    // `node_modules` may belong to another user. Then each start tries again.
  }
}
