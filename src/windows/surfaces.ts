import { pageAddress } from '../util/html.ts';
import { mainStore } from './mainStore.ts';
import { type HubWindow, hubWindowRecord } from './registry.ts';
import { getThemeMode, THEME_COLORS } from './theme.ts';

/** Main-store key of the background colour that a Hub page has last used. */
export const HUB_SURFACE_COLOR_STORAGE_KEY = 'hubSurfaceBackgroundColor';

export const TRANSPARENT = '#00000000';

/** Turns "#rrggbb" into upper case. Undefined for anything else. */
function normalizeHexSurfaceColor(color: unknown): string | undefined {
  const text = typeof color === 'string' ? color.trim() : '';
  return /^#[0-9a-f]{6}$/i.test(text) ? text.toUpperCase() : undefined;
}

/** The background colour of a window, or of new windows if none is given. */
export function getHubCurtainColor(window?: HubWindow): string {
  return (
    hubWindowRecord(window)?.curtainColor ??
    normalizeHexSurfaceColor(mainStore().getItemsSync()[HUB_SURFACE_COLOR_STORAGE_KEY]) ??
    THEME_COLORS[getThemeMode()].background
  );
}

/** Address of an empty page in this colour. Without a page, a view would show nothing. */
export function buildHubCurtainDataUrl(color: string): string {
  const style = `html,body{margin:0;height:100%;background:${color}}`;
  return pageAddress(`<!doctype html><style>${style}</style><body></body>`);
}

/** Gives a local window this background colour. Returns the normalised colour, or undefined if that isn't possible. */
export function setHubCurtainColor(window: HubWindow | undefined, color: unknown) {
  const normalized = normalizeHexSurfaceColor(color);
  const record = hubWindowRecord(window);
  if (!normalized || !window || !record) return undefined;
  const { clipView, curtainView, hubView } = record;
  if (window.isDestroyed() || (!clipView && !curtainView)) return undefined;
  record.curtainColor = normalized;
  window.setBackgroundColor(normalized);
  clipView?.setBackgroundColor(normalized);
  curtainView?.setBackgroundColor(normalized);
  if (!record.isSeeThrough) hubView?.setBackgroundColor(normalized);
  queueOnCurtain(window, () => recolorCurtainPage(window, normalized));
  return normalized;
}

/** Makes the Hub view transparent, so that tabs below it can be seen, or opaque, which is faster to draw. */
export function setHubSurfaceTransparent(window: HubWindow, transparent: boolean): void {
  const record = hubWindowRecord(window);
  if (!record?.hubView || record.isSeeThrough === transparent) return;
  record.isSeeThrough = transparent;
  record.hubView.setBackgroundColor(transparent ? TRANSPARENT : getHubCurtainColor(window));
}

/**
 * Does work on the curtain's page after all earlier work. Errors are ignored, as the next change repairs them. A crash
 * gives the window a new `curtain` state, and work that waits for the old one is dropped.
 */
function queueOnCurtain(window: HubWindow, work: () => Promise<unknown>): void {
  const record = hubWindowRecord(window);
  const curtain = record?.curtain;
  if (!curtain) return;
  const unlessCrashed = () => (record.curtain === curtain ? work() : undefined);
  curtain.queue = curtain.queue.then(unlessCrashed).catch(() => {});
}

async function recolorCurtainPage(window: HubWindow, color: string): Promise<void> {
  const record = hubWindowRecord(window);
  const contents = record?.curtainView?.webContents;
  if (!record?.curtain || !contents || contents.isDestroyed()) return;
  // A newer colour follows in the queue.
  if (record.curtainColor !== color) return;
  const css = `html,body{background:${color} !important}`;
  const key = await contents.insertCSS(css, { cssOrigin: 'user' });
  const old = record.curtain.styleKey;
  if (!key || key === old) return;
  record.curtain.styleKey = key;
  if (old) await contents.removeInsertedCSS(old);
}
