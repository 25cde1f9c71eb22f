import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const folder = join(dirname(fileURLToPath(import.meta.url)), '..', 'node_modules', 'electron');

/** Electron's executable, if it is installed. */
export function electronPath() {
  const named = join(folder, 'path.txt');
  if (!existsSync(named)) return undefined;
  const path = join(folder, 'dist', readFileSync(named, 'utf8').trim());
  return existsSync(path) ? path : undefined;
}

/** Electron needs a display, and refuses to run for root. */
function canRunElectron() {
  if (process.platform !== 'linux') return true;
  const hasDisplay = Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
  return hasDisplay && process.getuid?.() !== 0;
}

export const usesElectron = () => canRunElectron() && electronPath() !== undefined;

/**
 * The package fetches the program itself, on the project's own Node. Where the program can't be had,
 * the stand-in shell serves.
 * @param {string} node
 */
export function installElectron(node) {
  if (!canRunElectron() || electronPath()) return;
  const shell = process.platform === 'win32';
  spawnSync(node, [join(folder, 'install.js')], { stdio: 'ignore', timeout: 180_000, shell });
}
