import { app } from 'electron';
import { isFlagOn } from '../store/flags.ts';
import type { StorageManager } from '../store/storageManager.ts';
import { CUA_MACOS_FLAG } from '../util/product.ts';

/** The oldest macOS that the desktop helper runs on. */
const MIN_MACOS_VERSION = 14;

/**
 * Whether agents may use this computer at all in this run. Decided once, before Electron is ready, since
 * the engine's switches depend on it: a change of the server's flag takes effect at the next start.
 */
export function computerUseEnabledAtStartup(store: Pick<StorageManager, 'getItemsSync'>): boolean {
  if (process.platform !== 'darwin') return false;
  if (!(Number.parseInt(process.getSystemVersion(), 10) >= MIN_MACOS_VERSION)) return false;
  return isComputerUseEnabled(store.getItemsSync(), process.env, app.isPackaged);
}

export function isComputerUseEnabled(
  items: Readonly<Record<string, unknown>>,
  env: NodeJS.ProcessEnv,
  isPackaged: boolean,
): boolean {
  return (!isPackaged && env.VMR_ENABLE_CUA === '1') || isFlagOn(items, CUA_MACOS_FLAG);
}
