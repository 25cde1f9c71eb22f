/**
 * A three-layer window shows a tab only once its document is fit to be seen: its load has settled, or
 * has taken long enough. In other windows tabs are shown as they are.
 */
import { getHubClipView, type HubWindow } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import { isErrorPage, isNowhere } from './addresses.ts';
import { clampContentToClip } from './contentSize.ts';
import type { WcvTabEntry } from './tab.ts';

const DEFAULT_LOAD_SETTLED_REVEAL_TIMEOUT_MS = 500;
/** A slide whose last step never came ends then. */
const SLOT_TRANSITION_RELEASE_TIMEOUT_MS = 1000;

export function canHoldClipTarget(_registry: WcvBrowserRegistry, entry: WcvTabEntry): boolean {
  return !entry.crashed && !entry.lastLoadError && !entry.guest.isDestroyed();
}

/** A remote viewer sees the tab, so it must go on painting while it is hidden. */
export function isStreamKeepaliveEntry(registry: WcvBrowserRegistry, entry: WcvTabEntry): boolean {
  return entry.remoteStreamActive && registry.canHoldClipTarget(entry);
}

export function isClipEntryRevealReady(registry: WcvBrowserRegistry, entry: WcvTabEntry): boolean {
  return entry.clipRevealReady && registry.canHoldClipTarget(entry);
}

const hasSlot = ({ boundsDip }: WcvTabEntry): boolean =>
  boundsDip !== undefined && boundsDip.width > 0 && boundsDip.height > 0;

/** Whether the Hub page must be see-through for the tab. */
export function hasClipSurface(_registry: WcvBrowserRegistry, entry: WcvTabEntry): boolean {
  return entry.htmlFullscreen || entry.isSlotTransitioning || hasSlot(entry);
}

export function isClipEntryRevealed(registry: WcvBrowserRegistry, entry: WcvTabEntry): boolean {
  return (
    (entry.htmlFullscreen || hasSlot(entry)) &&
    registry.isClipEntryRevealReady(entry) &&
    isShownInClip(registry, entry)
  );
}

function isShownInClip(registry: WcvBrowserRegistry, entry: WcvTabEntry): boolean {
  const { visible, parentWindow: window } = entry;
  return (
    visible &&
    !window.isDestroyed() &&
    getHubClipView(window) !== undefined &&
    registry.getVisibleEntryForWindow(window) === entry
  );
}

/** Whether the document at the address, or one before it, is worth showing. */
export function hasRevealableClipDoc(
  _registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  url: string,
): boolean {
  return entry.hasCommittedNonBlankNav || (!isNowhere(url) && !isErrorPage(url));
}

export function clearClipRevealTimer(_registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  clearTimeout(entry.clipRevealTimer);
  entry.clipRevealTimer = undefined;
}

/** A shown tab doesn't wait for its load for ever. */
export function armClipRevealTimerIfNeeded(
  registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  restart = false,
): void {
  const isWaiting = () =>
    registry.canHoldClipTarget(entry) && !entry.clipRevealReady && isShownInClip(registry, entry);
  if (restart || !isWaiting()) registry.clearClipRevealTimer(entry);
  if (entry.clipRevealTimer || !isWaiting()) return;
  entry.clipRevealTimer = setTimeout(() => {
    entry.clipRevealTimer = undefined;
    if (registry.entries.get(entry.tabKey) !== entry || !isWaiting()) return;
    registry.markClipEntryRevealReady(entry, 'load-settled-timeout');
  }, DEFAULT_LOAD_SETTLED_REVEAL_TIMEOUT_MS).unref();
}

export function markClipEntryRevealReady(
  registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  reason: string,
): void {
  registry.clearClipRevealTimer(entry);
  if (!registry.canHoldClipTarget(entry)) return;
  const wasReady = entry.clipRevealReady;
  entry.clipRevealReady = true;
  if (!wasReady && isShownInClip(registry, entry)) showAnew(registry, entry.parentWindow, reason);
}

function showAnew(registry: WcvBrowserRegistry, window: HubWindow, reason: string): void {
  registry.syncWindowClipAndEntryBounds(window);
  registry.notifyClipVisibilityChanged(window, reason);
}

/** Hides a tab whose load failed or whose renderer went away. */
export function hideClipEntryOnFault(
  registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  reason: string,
  force = false,
): void {
  const { parentWindow: window, view, guest } = entry;
  entry.clipRevealReady = false;
  registry.clearClipRevealTimer(entry);
  if (!getHubClipView(window)) return;
  if (entry.htmlFullscreen) registry.clearHtmlFullscreen(entry, false);
  if (!guest.isDestroyed()) view.setVisible(false);
  const wasSeen = entry.visible || force || entry.remoteStreamActive;
  if (wasSeen && !window.isDestroyed()) showAnew(registry, window, reason);
}

export function clearSlotTransitionTimer(_registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  clearTimeout(entry.slotTransitionTimer);
  entry.slotTransitionTimer = undefined;
}

export function armSlotTransitionTimer(registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  registry.clearSlotTransitionTimer(entry);
  entry.slotTransitionTimer = setTimeout(() => {
    entry.slotTransitionTimer = undefined;
    const isCurrent = registry.entries.get(entry.tabKey) === entry && !entry.guest.isDestroyed();
    if (!isCurrent || !entry.isSlotTransitioning) return;
    entry.isSlotTransitioning = false;
    const { contentSizeDip, boundsDip } = entry;
    if (contentSizeDip && boundsDip && hasSlot(entry)) {
      entry.contentSizeDip = clampContentToClip(contentSizeDip, boundsDip);
    }
    if (!isShownInClip(registry, entry)) return;
    showAnew(registry, entry.parentWindow, 'slot-transition-timeout');
  }, SLOT_TRANSITION_RELEASE_TIMEOUT_MS).unref();
}

/** Tells when what a window shows of its tabs has changed. */
export function onClipVisibilityChanged(
  registry: WcvBrowserRegistry,
  listener: (window: HubWindow, reason: string) => void,
): () => void {
  registry.clipVisibilityListeners.add(listener);
  return () => registry.clipVisibilityListeners.delete(listener);
}

export function notifyClipVisibilityChanged(
  registry: WcvBrowserRegistry,
  window: HubWindow,
  reason: string,
): void {
  for (const listener of [...registry.clipVisibilityListeners]) listener(window, reason);
}
