/** A page's element may take the whole window. Here too: what tabs need to know of their window. */
import type { BrowserWindow, Rectangle, WebContents } from 'electron';
import {
  executeScriptInIsolatedWorldWhenReady,
  POPUP_GUARD_ISOLATED_WORLD_ID,
} from '../../guest/scripts/isolatedWorlds.ts';
import { pageCall } from '../../util/pageCall.ts';
import { getHubClipView, type HubWindow } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import { DEFAULT_HIDDEN_WCV_BOUNDS, type WcvTabEntry } from './tab.ts';

export function onHtmlFullscreenChanged(
  registry: WcvBrowserRegistry,
  listener: (entry: WcvTabEntry, entered: boolean) => void,
): () => void {
  registry.htmlFullscreenListeners.add(listener);
  return () => registry.htmlFullscreenListeners.delete(listener);
}

export function attachFullscreenListeners(registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  entry.guest.on('enter-html-full-screen', () => enterFullscreen(registry, entry));
  entry.guest.on('leave-html-full-screen', () => registry.clearHtmlFullscreen(entry, false));
}

function enterFullscreen(registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  const isUnready =
    getHubClipView(entry.parentWindow) !== undefined && !registry.isClipEntryRevealReady(entry);
  if (!entry.visible || entry.isAgentStepActive || isUnready) {
    registry.clearHtmlFullscreen(entry, true);
    return;
  }
  entry.htmlFullscreen = true;
  // One of them may refuse it at once.
  for (const listener of [...registry.htmlFullscreenListeners]) listener(entry, true);
  fitToWindow(registry, entry);
}

function fitToWindow(registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  const { htmlFullscreen, visible, guest, view, parentWindow } = entry;
  if (!htmlFullscreen || !visible || guest.isDestroyed()) return;
  entry.appliedBoundsDip = undefined;
  if (getHubClipView(parentWindow)) registry.syncWindowClipAndEntryBounds(parentWindow);
  else view.setBounds(registry.resolveFullscreenBounds(entry));
}

export function exitHtmlFullscreen(registry: WcvBrowserRegistry, tabKey: string): void {
  const entry = registry.entries.get(tabKey);
  if (entry?.htmlFullscreen) registry.clearHtmlFullscreen(entry, true);
}

/** Takes the tab out of fullscreen. The page may still be in it, and is asked to leave if need be. */
export function clearHtmlFullscreen(
  registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  askPage: boolean,
): void {
  const wasFullscreen = entry.htmlFullscreen;
  entry.htmlFullscreen = false;
  if (askPage) registry.requestGuestExitDomFullscreen(entry.guest);
  if (!wasFullscreen) return;
  giveBackSlot(registry, entry, askPage);
  for (const listener of [...registry.htmlFullscreenListeners]) listener(entry, false);
}

function giveBackSlot(registry: WcvBrowserRegistry, entry: WcvTabEntry, askPage: boolean): void {
  const { guest, view, parentWindow, visible, boundsDip, contentSizeDip } = entry;
  const clipView = getHubClipView(parentWindow);
  if (!clipView) {
    if (!visible || !boundsDip || guest.isDestroyed()) return;
    entry.appliedBoundsDip = boundsDip;
    view.setBounds(boundsDip);
    return;
  }
  if (!guest.isDestroyed()) {
    entry.appliedBoundsDip = undefined;
    // The window sizes only the shown tab and those that somebody watches.
    if (askPage && !visible && clipView.children.includes(view)) {
      const size = registry.resolveInnerSlotSize(parentWindow, contentSizeDip ?? boundsDip);
      registry.applyClipInnerBounds(entry, size);
    }
  }
  registry.syncWindowClipAndEntryBounds(parentWindow);
}

export function requestGuestExitDomFullscreen(
  _registry: WcvBrowserRegistry,
  guest: WebContents,
): void {
  if (guest.isDestroyed()) return;
  executeScriptInIsolatedWorldWhenReady(guest, POPUP_GUARD_ISOLATED_WORLD_ID, [
    { code: pageCall('exitFullscreen') },
  ]).catch(() => {});
}

export function resolveFullscreenBounds(
  _registry: WcvBrowserRegistry,
  { parentWindow, lastNonZeroSize }: WcvTabEntry,
): Rectangle {
  const { width, height } = lastNonZeroSize ?? DEFAULT_HIDDEN_WCV_BOUNDS;
  const [contentWidth, contentHeight] = parentWindow.isDestroyed()
    ? []
    : parentWindow.getContentSize();
  const side = (length: number) => Math.max(1, Math.round(length));
  return { x: 0, y: 0, width: side(contentWidth ?? width), height: side(contentHeight ?? height) };
}

/** Watches a window for the tabs in it, which follow its size and end with it. */
export function ensureWindowMonitored(registry: WcvBrowserRegistry, window: HubWindow): void {
  if (registry.monitoredWindows.has(window)) return;
  registry.monitoredWindows.add(window);
  const tabs = () => (window.isDestroyed() ? [] : registry.getEntriesForWindow(window));
  const fit = () => {
    for (const entry of tabs()) fitToWindow(registry, entry);
  };
  const leave = () => {
    for (const { tabKey } of tabs()) registry.exitHtmlFullscreen(tabKey);
  };
  // Plain windows have all events of browser windows, also those that aren't declared for them.
  const events = window as BrowserWindow;
  events.on('resize', fit);
  events.on('enter-full-screen', fit);
  events.on('enter-html-full-screen', fit);
  events.on('leave-full-screen', leave);
  events.on('leave-html-full-screen', leave);
  events.once('closed', () => {
    events.off('resize', fit);
    events.off('enter-full-screen', fit);
    events.off('enter-html-full-screen', fit);
    events.off('leave-full-screen', leave);
    events.off('leave-html-full-screen', leave);
    registry.disposeForWindow(window);
  });
}
