import type { BaseWindow, Input, WebContents } from 'electron';
import { unexpected } from '../util/unexpected.ts';
import { mainStore } from './mainStore.ts';
import { getFocusedHubWindow, getHubWebContents, getHubWindows } from './registry.ts';

/** Main-store key of the zoom level, which all Hub windows share. */
const ZOOM_LEVEL_KEY = 'zoomLevel';
/** Step in Chromium's zoom levels. The zoom factor is 1.2 to the power of the level. */
const ZOOM_STEP = 0.5;
/** Zoom levels of 25 % and 500 %, Chromium's own limits. */
const MIN_ZOOM_LEVEL = Math.log(0.25) / Math.log(1.2);
const MAX_ZOOM_LEVEL = Math.log(5) / Math.log(1.2);

export type ZoomAction = 'in' | 'out' | 'reset';

/** Set while a zoom level is being saved. Until then the store's level is out of date. */
let saving: Promise<void> | undefined;
let latest = 0;

/** The window on which a menu item for the zoom acts. */
export function resolveTargetHubWindow(window?: BaseWindow): BaseWindow | undefined {
  const windows = getHubWindows();
  return windows.find((open) => open === window) ?? getFocusedHubWindow() ?? windows[0];
}

/** The zoom action of a key. The caller has checked that Ctrl or Cmd is held. */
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

/** Zooms the window's Hub page, but not its tabs. Resolves once the level is saved. */
export async function applyHubWindowZoom(
  window: BaseWindow | undefined,
  action: ZoomAction,
): Promise<void> {
  const page = getHubWebContents(window);
  if (!page || page.isDestroyed()) return;
  const steps = { in: ZOOM_STEP, out: -ZOOM_STEP };
  const level = limitZoomLevel(action === 'reset' ? 0 : (page.getZoomLevel() || 0) + steps[action]);
  page.setZoomLevel(level);
  await save(level);
}

const limitZoomLevel = (level: number) => Math.min(Math.max(level, MIN_ZOOM_LEVEL), MAX_ZOOM_LEVEL);

/** Zooms the Hub page by Ctrl and the mouse wheel, for which Electron only emits an event. */
export function zoomByWheel(window: BaseWindow): void {
  getHubWebContents(window)?.on('zoom-changed', (_event, direction) => {
    applyHubWindowZoom(window, direction).catch(unexpected);
  });
}

/** Applies the saved zoom level to the page after every load. */
export function keepHubZoom(page: WebContents): void {
  page.on('did-finish-load', () => {
    if (saving) return;
    const level = Number.parseFloat(mainStore().getItemsSync()[ZOOM_LEVEL_KEY] ?? '');
    if (Number.isFinite(level)) page.setZoomLevel(level);
  });
}

/** Saves the zoom level. If levels change faster than they are written, only the latest is. */
function save(level: number): Promise<void> {
  latest = level;
  saving ??= saveLatest().finally(() => {
    saving = undefined;
  });
  return saving;
}

async function saveLatest(): Promise<void> {
  for (let saved: number | undefined; saved !== latest; ) {
    saved = latest;
    await mainStore().updateItems({ [ZOOM_LEVEL_KEY]: String(saved) });
  }
}
