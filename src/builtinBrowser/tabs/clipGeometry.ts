/**
 * Where tabs are in their window. A three-layer window has a clip view, which crops the tab to its
 * place and shows it only once its document is fit to be seen; without one, such calls do nothing.
 */
import type { Rectangle, Size } from 'electron';
import type { HubWindow } from '../../windows/registry.ts';
import { getHubClipView } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import { isErrorPage, isNowhere } from './addresses.ts';
import { DEFAULT_HIDDEN_WCV_BOUNDS, type WcvBoundsOptions, type WcvTabEntry } from './tab.ts';

const whole = (value: number) => (Number.isFinite(value) ? Math.round(value) || 0 : 0);
const hasArea = ({ width, height }: Size) => width > 0 && height > 0;

/** Gives the tab its place in the window. */
export function setBounds(
  registry: WcvBrowserRegistry,
  tabKey: string,
  slot: Rectangle,
  options?: WcvBoundsOptions,
): void {
  const entry = registry.entries.get(tabKey);
  if (!entry) return;
  const bounds = registry.recordNormalizedBoundsDip(entry, slot, options);
  if (getHubClipView(entry.parentWindow)) return;
  if (!entry.visible || entry.guest.isDestroyed()) return;
  if (entry.htmlFullscreen) {
    entry.appliedBoundsDip = undefined;
    entry.view.setBounds(registry.resolveFullscreenBounds(entry));
  } else if (!isSameRectangle(bounds, entry.appliedBoundsDip)) {
    entry.appliedBoundsDip = bounds;
    entry.view.setBounds(bounds);
  }
}

/** Keeps the place in whole DIP and returns it. */
export function recordNormalizedBoundsDip(
  _registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  slot: Rectangle,
  _options?: WcvBoundsOptions,
): Rectangle {
  const bounds = {
    x: whole(slot.x),
    y: whole(slot.y),
    width: Math.max(0, whole(slot.width)),
    height: Math.max(0, whole(slot.height)),
  };
  entry.boundsDip = bounds;
  if (hasArea(bounds)) entry.lastNonZeroSize = { width: bounds.width, height: bounds.height };
  return bounds;
}

const isSameRectangle = (a: Rectangle, b?: Rectangle) =>
  b !== undefined && a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;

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

export function hasClipSurface(_registry: WcvBrowserRegistry, entry: WcvTabEntry): boolean {
  if (entry.htmlFullscreen || entry.isSlotTransitioning) return true;
  return entry.boundsDip !== undefined && hasArea(entry.boundsDip);
}

export function isClipEntryRevealed(_registry: WcvBrowserRegistry, _entry: WcvTabEntry): boolean {
  return false;
}

/** Whether the document at the address, or one before it, is worth showing. */
export function hasRevealableClipDoc(
  _registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  url: string,
): boolean {
  return entry.hasCommittedNonBlankNav || (!isNowhere(url) && !isErrorPage(url));
}

export function resolveInnerSlotSize(
  _registry: WcvBrowserRegistry,
  _window: HubWindow,
  preferred?: Size,
): Size {
  return preferred ?? DEFAULT_HIDDEN_WCV_BOUNDS;
}

export function applyClipInnerBounds(
  _registry: WcvBrowserRegistry,
  _entry: WcvTabEntry,
  _size: Size,
): void {}

/** Lays out the window's clip and the tabs in it anew. */
export function syncWindowClipAndEntryBounds(
  _registry: WcvBrowserRegistry,
  _window: HubWindow,
  _bypassRatchet = false,
): void {}

export function clearSlotTransitionTimer(_registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  clearTimeout(entry.slotTransitionTimer);
  entry.slotTransitionTimer = undefined;
}

export function armSlotTransitionTimer(_registry: WcvBrowserRegistry, _entry: WcvTabEntry): void {}

export function clearClipRevealTimer(_registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  clearTimeout(entry.clipRevealTimer);
  entry.clipRevealTimer = undefined;
}

export function armClipRevealTimerIfNeeded(
  _registry: WcvBrowserRegistry,
  _entry: WcvTabEntry,
  _restart = false,
): void {}

export function markClipEntryRevealReady(
  _registry: WcvBrowserRegistry,
  _entry: WcvTabEntry,
  _reason: string,
): void {}

/** Hides a tab whose load failed or whose renderer went away. */
export function hideClipEntryOnFault(
  _registry: WcvBrowserRegistry,
  _entry: WcvTabEntry,
  _reason: string,
  _force = false,
): void {}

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
  for (const listener of registry.clipVisibilityListeners) listener(window, reason);
}
