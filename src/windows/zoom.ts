import type { BaseWindow, Input, WebContents } from 'electron';
import { unexpected } from '../util/unexpected.ts';
import { mainStore } from './mainStore.ts';
import { getFocusedHubWindow, getHubWebContents, getHubWindows } from './registry.ts';

/** Main-store key of the one level that all Hub windows share. */
const ZOOM_LEVEL_KEY = 'zoomLevel';
/** In the engine's levels: the factor is 1.2 to the power of the level. */
const ZOOM_STEP = 0.5;
/** Levels of the factors 25 % and 500 %, beyond which no page gets smaller or larger. */
const MIN_ZOOM_LEVEL = Math.log(0.25) / Math.log(1.2);
const MAX_ZOOM_LEVEL = Math.log(5) / Math.log(1.2);

export type ZoomAction = 'in' | 'out' | 'reset';

/** While the latest level is on its way into the store, the pages know better. */
let saving: Promise<void> | undefined;
let latest = 0;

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
): Promise<void> {
  const page = getHubWebContents(window);
  if (!page || page.isDestroyed()) return;
  const steps = { in: ZOOM_STEP, out: -ZOOM_STEP };
  const level = limitZoomLevel(action === 'reset' ? 0 : (page.getZoomLevel() || 0) + steps[action]);
  page.setZoomLevel(level);
  await save(level);
}

const limitZoomLevel = (level: number) => Math.min(Math.max(level, MIN_ZOOM_LEVEL), MAX_ZOOM_LEVEL);

/** Ctrl and the mouse wheel only tell what the user wants: the engine leaves the zoom to us. */
export function zoomByWheel(window: BaseWindow): void {
  getHubWebContents(window)?.on('zoom-changed', (_event, direction) => {
    applyHubWindowZoom(window, direction).catch(unexpected);
  });
}

/** Gives the page the stored level after every load. */
export function keepHubZoom(page: WebContents): void {
  page.on('did-finish-load', () => {
    if (saving) return;
    const level = Number.parseFloat(mainStore().getItemsSync()[ZOOM_LEVEL_KEY] ?? '');
    if (Number.isFinite(level)) page.setZoomLevel(level);
  });
}

/** A page may zoom faster than a disk writes: then only the latest level gets there. */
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
