/** A page's element may take the whole window. Here too: what tabs need to know of their window. */
import type { Rectangle, WebContents } from 'electron';
import type { HubWindow } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import { DEFAULT_HIDDEN_WCV_BOUNDS, type WcvTabEntry } from './tab.ts';

export function onHtmlFullscreenChanged(
  registry: WcvBrowserRegistry,
  listener: (entry: WcvTabEntry, entered: boolean) => void,
): () => void {
  registry.htmlFullscreenListeners.add(listener);
  return () => registry.htmlFullscreenListeners.delete(listener);
}

export function attachFullscreenListeners(
  _registry: WcvBrowserRegistry,
  _entry: WcvTabEntry,
): void {}

export function exitHtmlFullscreen(_registry: WcvBrowserRegistry, _tabKey: string): void {}

/** Takes the tab out of fullscreen. The page may still be in it, and is asked to leave if need be. */
export function clearHtmlFullscreen(
  _registry: WcvBrowserRegistry,
  _entry: WcvTabEntry,
  _askPage: boolean,
): void {}

export function requestGuestExitDomFullscreen(
  _registry: WcvBrowserRegistry,
  _guest: WebContents,
): void {}

export function resolveFullscreenBounds(
  _registry: WcvBrowserRegistry,
  _entry: WcvTabEntry,
): Rectangle {
  return DEFAULT_HIDDEN_WCV_BOUNDS;
}

/** Watches a window for the tabs in it, which end with it. */
export function ensureWindowMonitored(registry: WcvBrowserRegistry, window: HubWindow): void {
  if (registry.monitoredWindows.has(window)) return;
  registry.monitoredWindows.add(window);
  window.once('closed', () => registry.disposeForWindow(window));
}
