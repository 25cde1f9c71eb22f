import { pageAddress } from '../util/html.ts';
import { mainStore } from './mainStore.ts';
import { type HubWindow, hubWindowRecord } from './registry.ts';
import { getThemeMode, THEME_COLORS } from './theme.ts';

/** Main-store key of the colour in which Hub pages paint their surface. */
export const HUB_SURFACE_COLOR_STORAGE_KEY = 'hubSurfaceBackgroundColor';

export const TRANSPARENT = '#00000000';

/** "#RRGGBB" in upper case, or nothing for anything else. */
function normalizeHexSurfaceColor(color: unknown): string | undefined {
  const text = typeof color === 'string' ? color.trim() : '';
  return /^#[0-9a-f]{6}$/i.test(text) ? text.toUpperCase() : undefined;
}

/** The colour of a window's surfaces, or the one that a new window starts in. */
export function getHubCurtainColor(window?: HubWindow): string {
  return (
    hubWindowRecord(window)?.curtainColor ??
    normalizeHexSurfaceColor(mainStore().getItemsSync()[HUB_SURFACE_COLOR_STORAGE_KEY]) ??
    THEME_COLORS[getThemeMode()].background
  );
}

/** An empty page in one colour: a view that shows no page paints nothing at all. */
export function buildHubCurtainDataUrl(color: string): string {
  const style = `html,body{margin:0;height:100%;background:${color}}`;
  return pageAddress(`<!doctype html><style>${style}</style><body></body>`);
}

/** Repaints a local window in the colour of its page. Returns the colour, or nothing if it can't. */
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

/** Lets tabs below the Hub view show through it. Opaque is the rule: blending costs every frame. */
export function setHubSurfaceTransparent(window: HubWindow, transparent: boolean): void {
  const record = hubWindowRecord(window);
  if (!record?.hubView || record.isSeeThrough === transparent) return;
  record.isSeeThrough = transparent;
  record.hubView.setBackgroundColor(transparent ? TRANSPARENT : getHubCurtainColor(window));
}

/**
 * Work on the curtain's page runs in order; what fails is made good by the next change. After a crash
 * the page has a new state, and what still waits for the old one is void.
 */
function queueOnCurtain(window: HubWindow, work: () => Promise<unknown>): void {
  const record = hubWindowRecord(window);
  const curtain = record?.curtain;
  if (!curtain) return;
  const ifStillMeant = () => (record.curtain === curtain ? work() : undefined);
  curtain.queue = curtain.queue.then(ifStillMeant).catch(() => {});
}

async function recolorCurtainPage(window: HubWindow, color: string): Promise<void> {
  const record = hubWindowRecord(window);
  const contents = record?.curtainView?.webContents;
  if (!record?.curtain || !contents || contents.isDestroyed()) return;
  // A newer colour has its own turn.
  if (record.curtainColor !== color) return;
  const css = `html,body{background:${color} !important}`;
  const key = await contents.insertCSS(css, { cssOrigin: 'user' });
  const old = record.curtain.styleKey;
  if (!key || key === old) return;
  record.curtain.styleKey = key;
  if (old) await contents.removeInsertedCSS(old);
}
