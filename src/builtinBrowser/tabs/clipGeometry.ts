/**
 * Where tabs are in their window. A three-layer window has a clip view, which stands where the page
 * wants the tab and crops it; the tab inside keeps the size it lays out at. Without a clip view, such
 * calls do nothing.
 */
import type { Rectangle, Size, View } from 'electron';
import { dismissNativeGuestPopups } from '../../guest/scripts/nativePopups.ts';
import { getHubClipView, type HubWindow } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import { placeAt } from '../viewTree.ts';
import { clampContentToClip } from './contentSize.ts';
import { DEFAULT_HIDDEN_WCV_BOUNDS, type WcvBoundsOptions, type WcvTabEntry } from './tab.ts';

const whole = (value: number) => (Number.isFinite(value) ? Math.round(value) || 0 : 0);
const hasArea = <Area extends Size>(size: Area | undefined): size is Area =>
  size !== undefined && size.width > 0 && size.height > 0;
const larger = (a: Size, b: Size): Size => ({
  width: Math.max(a.width, b.width),
  height: Math.max(a.height, b.height),
});

/** Gives the tab its place in the window. */
export function setBounds(
  registry: WcvBrowserRegistry,
  tabKey: string,
  slot: Rectangle,
  options?: WcvBoundsOptions,
): void {
  const entry = registry.entries.get(tabKey);
  if (!entry) return;
  if (getHubClipView(entry.parentWindow)) {
    moveInClip(registry, entry, slot, options);
    return;
  }
  const bounds = registry.recordNormalizedBoundsDip(entry, slot, options);
  if (!entry.visible || entry.guest.isDestroyed()) return;
  if (entry.htmlFullscreen) {
    entry.appliedBoundsDip = undefined;
    entry.view.setBounds(registry.resolveFullscreenBounds(entry));
  } else if (!isSameRectangle(bounds, entry.appliedBoundsDip)) {
    entry.appliedBoundsDip = bounds;
    entry.view.setBounds(bounds);
  }
}

function moveInClip(
  registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  slot: Rectangle,
  options?: WcvBoundsOptions,
): void {
  const { parentWindow: window } = entry;
  const appearance = () =>
    `${registry.isClipEntryRevealed(entry)} ${registry.hasClipSurface(entry)}`;
  const before = appearance();
  const hadClipArea = registry.windowHasClipArea(window);
  const bounds = registry.recordNormalizedBoundsDip(entry, slot, options);
  const opensPane = hasArea(bounds) && !registry.getVisibleEntryForWindow(window);
  if (!entry.visible && !opensPane) return;
  if (entry.visible && hasArea(bounds)) registry.armClipRevealTimerIfNeeded(entry);
  registry.syncWindowClipAndEntryBounds(window, !hadClipArea);
  if (appearance() !== before) registry.notifyClipVisibilityChanged(window, 'bounds-changed');
}

/** Keeps the place in whole DIP and returns it. */
export function recordNormalizedBoundsDip(
  registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  slot: Rectangle,
  options: WcvBoundsOptions = {},
): Rectangle {
  const bounds = {
    x: whole(slot.x),
    y: whole(slot.y),
    width: Math.max(0, whole(slot.width)),
    height: Math.max(0, whole(slot.height)),
  };
  if (!hasArea(bounds) && !entry.htmlFullscreen && !entry.guest.isDestroyed()) {
    const shouldStillDismiss = () => !entry.visible || !hasArea(entry.boundsDip);
    dismissNativeGuestPopups(entry.guest, { shouldStillDismiss });
  }
  entry.boundsDip = bounds;
  if (getHubClipView(entry.parentWindow)) recordContentSize(registry, entry, bounds, options);
  else if (hasArea(bounds)) {
    entry.lastNonZeroSize = { width: bounds.width, height: bounds.height };
  }
  return bounds;
}

function recordContentSize(
  registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  bounds: Rectangle,
  { contentWidth = 0, contentHeight = 0, isTransitioning = false }: WcvBoundsOptions,
): void {
  const { parentWindow: window } = entry;
  entry.isSlotTransitioning = isTransitioning;
  if (isTransitioning) registry.armSlotTransitionTimer(entry);
  else registry.clearSlotTransitionTimer(entry);

  const wanted = {
    width: whole(contentWidth) > 0 ? whole(contentWidth) : bounds.width,
    height: whole(contentHeight) > 0 ? whole(contentHeight) : bounds.height,
  };
  // A tab whose pane closes opens again in the size it had.
  const size = isTransitioning || !hasArea(bounds) ? wanted : clampContentToClip(wanted, bounds);
  if (!hasArea(size)) return;
  entry.contentSizeDip = size;
  const isWindows =
    entry.visible ||
    !registry.getVisibleEntryForWindow(window) ||
    !registry.windowSlotBounds.has(window);
  if (isWindows) registry.windowSlotBounds.set(window, { x: bounds.x, y: bounds.y, ...size });
}

const isSameRectangle = (a: Rectangle, b?: Rectangle) =>
  b !== undefined && a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;

/** The size of a tab that has none: that of its window's last one. */
export function resolveInnerSlotSize(
  registry: WcvBrowserRegistry,
  window: HubWindow,
  preferred?: Size,
): Size {
  const known = [preferred, registry.windowSlotBounds.get(window)].find(hasArea);
  if (known) return { width: known.width, height: known.height };
  const [, windowHeight = 0] = window.isDestroyed() ? [] : window.getContentSize();
  const { width, height } = DEFAULT_HIDDEN_WCV_BOUNDS;
  // As high as the window, since an agent's step may keep the size while the tab is shown.
  return { width, height: Math.max(height, whole(windowHeight)) };
}

export function applyClipInnerBounds(
  _registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  { width, height }: Size,
): void {
  const bounds = { x: 0, y: 0, width, height };
  if (isSameRectangle(bounds, entry.appliedBoundsDip)) return;
  entry.appliedBoundsDip = bounds;
  entry.view.setBounds(bounds);
}

/** Lays out the window's clip and the tabs in it anew. */
export function syncWindowClipAndEntryBounds(
  registry: WcvBrowserRegistry,
  window: HubWindow,
  bypassRatchet = false,
): void {
  const clipView = window.isDestroyed() ? undefined : getHubClipView(window);
  if (!clipView) return;
  const shown = registry.getVisibleEntryForWindow(window);
  const watched = registry
    .getEntriesForWindow(window)
    .filter((entry) => entry !== shown && !entry.guest.isDestroyed())
    .filter((entry) => keepPainting(registry, clipView, entry));
  if (shown) layOutShownTab(registry, clipView, shown, bypassRatchet);
  else layOutWatchedTabs(registry, window, clipView, watched);
}

/** Hides the tab unless somebody watches it from afar. */
function keepPainting(registry: WcvBrowserRegistry, clipView: View, entry: WcvTabEntry): boolean {
  const { view, parentWindow, contentSizeDip, boundsDip } = entry;
  const isWatched = registry.isStreamKeepaliveEntry(entry);
  if (isWatched) {
    if (!clipView.children.includes(view)) {
      entry.appliedBoundsDip = undefined;
      placeAt(clipView, view, 0);
    }
    if (!hasArea(entry.appliedBoundsDip)) {
      const size = registry.resolveInnerSlotSize(parentWindow, contentSizeDip ?? boundsDip);
      registry.applyClipInnerBounds(entry, size);
    }
  }
  view.setVisible(isWatched);
  return isWatched;
}

function layOutWatchedTabs(
  registry: WcvBrowserRegistry,
  window: HubWindow,
  clipView: View,
  watched: WcvTabEntry[],
): void {
  const [first] = watched;
  if (first) {
    const { contentSizeDip, boundsDip } = first;
    const size = watched
      .flatMap(({ appliedBoundsDip }) => appliedBoundsDip ?? [])
      .reduce(larger, registry.resolveInnerSlotSize(window, contentSizeDip ?? boundsDip));
    clipView.setBounds({ x: 0, y: 0, width: size.width, height: size.height });
  }
  clipView.setVisible(first !== undefined);
}

function layOutShownTab(
  registry: WcvBrowserRegistry,
  clipView: View,
  entry: WcvTabEntry,
  bypassRatchet: boolean,
): void {
  const { view, boundsDip, htmlFullscreen, isAgentStepActive, appliedBoundsDip } = entry;
  const slot = hasArea(boundsDip) ? boundsDip : undefined;
  const fullscreen = htmlFullscreen ? registry.resolveFullscreenBounds(entry) : undefined;
  // Pictures and points of an agent's step hold for its whole length.
  const isFrozen = isAgentStepActive && !fullscreen && hasArea(appliedBoundsDip);
  if (!isFrozen) {
    const size = fullscreen ?? innerSize(registry, entry, slot, bypassRatchet);
    registry.applyClipInnerBounds(entry, size);
  }
  const place = fullscreen ?? slot;
  if (place) clipView.setBounds(place);
  const isRevealed = place !== undefined && registry.isClipEntryRevealReady(entry);
  if (isRevealed && clipView.children.at(-1) !== view) clipView.addChildView(view);
  view.setVisible(isRevealed);
  clipView.setVisible(isRevealed);
  if (isRevealed) entry.shownInVisibleClip = true;
}

/** While the pane slides the page only grows, so that it lays out once and not at every step. */
function innerSize(
  registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
  slot: Size | undefined,
  bypassRatchet: boolean,
): Size {
  const { parentWindow, contentSizeDip, isSlotTransitioning, shownInVisibleClip } = entry;
  const content = registry.resolveInnerSlotSize(parentWindow, contentSizeDip ?? slot);
  const desired = slot ? larger(content, slot) : content;
  const { appliedBoundsDip } = entry;
  const isHeld = !bypassRatchet && isSlotTransitioning && shownInVisibleClip;
  return isHeld && hasArea(appliedBoundsDip) ? larger(appliedBoundsDip, desired) : desired;
}
