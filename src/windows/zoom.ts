import type { BaseWindow, Input, WebContents } from 'electron';
import type { StorageManager } from '../store/storageManager.ts';
import { getFocusedHubWindow, getHubWebContents, getHubWindows } from './registry.ts';

/** Main-store key of the one level that all Hub windows share. */
export const ZOOM_LEVEL_KEY = 'zoomLevel';
/** In the engine's levels: the factor is 1.2 to the power of the level. */
const ZOOM_STEP = 0.5;

export type ZoomAction = 'in' | 'out' | 'reset';

let store: StorageManager | undefined;

/** The store that keeps the level from now on. */
export function setHubZoomStorageManager(manager: StorageManager): void {
  store = manager;
}

/** The window that a menu's zoom acts on. */
export function resolveTargetHubWindow(window?: BaseWindow): BaseWindow | undefined {
  const windows = getHubWindows();
  return windows.find((open) => open === window) ?? getFocusedHubWindow() ?? windows[0];
}

/** What a key means whose modifiers the caller has found to be those of a shortcut. */
export function resolveHubZoomShortcutAction({
  key,
  code,
  shift,
}: Pick<Input, 'key' | 'code' | 'shift'>): ZoomAction | undefined {
  if (key === '+' || key === '=' || code === 'NumpadAdd') return 'in';
  if (key === '-' || key === '_' || code === 'NumpadSubtract') return 'out';
  if (!shift && (key === '0' || code === 'Digit0' || code === 'Numpad0')) return 'reset';
  return undefined;
}

/** Zooms the window's Hub page, never a tab. Done once the level is stored. */
export async function applyHubWindowZoom(
  window: BaseWindow | undefined,
  action: ZoomAction,
  limit = (level: number) => level,
): Promise<void> {
  if (!window || window.isDestroyed()) return;
  const page = getHubWebContents(window);
  if (!page || page.isDestroyed()) return;
  const steps = { in: ZOOM_STEP, out: -ZOOM_STEP };
  const level = limit(action === 'reset' ? 0 : page.getZoomLevel() + steps[action]);
  page.setZoomLevel(level);
  await store?.updateItems({ [ZOOM_LEVEL_KEY]: String(level) });
}

/** Gives the page the stored level after every load, and stores what the user makes of it. */
export function keepHubZoom(page: WebContents, store: StorageManager): void {
  page.on('did-finish-load', async () => {
    const level = Number.parseFloat((await store.getItems())[ZOOM_LEVEL_KEY] ?? '');
    if (Number.isFinite(level) && !page.isDestroyed()) page.setZoomLevel(level);
  });
  // Comes from the mouse wheel only, not from the line above.
  page.on('zoom-changed', () => {
    store.updateItems({ [ZOOM_LEVEL_KEY]: String(page.getZoomLevel()) }).catch(() => {});
  });
}
