/**
 * A Hub window shows one tab at most. All others are parked: alive, painting and unseen. In a
 * two-layer window the curtain hides them, in a three-layer one they are invisible in the clip view.
 */
import type { Rectangle, View, WebContents } from 'electron';
import { deviceChooserController } from '../../guest/devices/deviceChooser.ts';
import { guestPromptController } from '../../guest/prompts/guestPromptController.ts';
import { dismissNativeGuestPopups } from '../../guest/scripts/nativePopups.ts';
import {
  getHubClipView,
  getHubCurtainView,
  getHubView,
  type HubWindow,
} from '../../windows/registry.ts';
import { setHubSurfaceTransparent } from '../../windows/surfaces.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import { placeAt, removeFromWindow } from '../viewTree.ts';
import type { WcvTabSnapshot } from './messages.ts';
import { DEFAULT_HIDDEN_WCV_BOUNDS, type WcvBoundsOptions, type WcvTabEntry } from './tab.ts';

export function getVisibleEntryForWindow(
  registry: WcvBrowserRegistry,
  window: HubWindow,
): WcvTabEntry | undefined {
  const shown = registry
    .getEntriesForWindow(window)
    .filter(({ visible, guest }) => visible && !guest.isDestroyed());
  const requested = registry.activeRequestedTabByWindow.get(window);
  return shown.find(({ tabKey }) => tabKey === requested) ?? shown[0];
}

/** Whether the window's shown tab takes any room. */
export function windowHasClipArea(registry: WcvBrowserRegistry, window: HubWindow): boolean {
  const { width = 0, height = 0 } = registry.getVisibleEntryForWindow(window)?.boundsDip ?? {};
  return width > 0 && height > 0;
}

/** Shows the tab in its place. Without a living one the window shows none. */
export function show(
  registry: WcvBrowserRegistry,
  tabKey: string,
  slot: Rectangle,
  window: HubWindow,
  options?: WcvBoundsOptions,
): WcvTabSnapshot | null {
  const entry = registry.entries.get(tabKey);
  const target = entry?.parentWindow ?? window;
  const hadClipArea = registry.windowHasClipArea(target);
  registry.activeRequestedTabByWindow.set(target, tabKey);
  if (!entry || entry.guest.isDestroyed()) {
    registry.detachVisibleSiblings(target);
    registry.syncWindowClipAndEntryBounds(target);
    return null;
  }
  entry.visible = true;
  entry.lastShownAt = registry.now();
  entry.guest.setAudioMuted(registry.isUserMuted(tabKey));
  if (getHubClipView(target)) {
    addToClip(entry);
    registry.recordNormalizedBoundsDip(entry, slot, options);
    if (registry.hasClipSurface(entry)) setHubSurfaceTransparent(target, true);
    registry.detachVisibleSiblings(target, entry);
    registry.armClipRevealTimerIfNeeded(entry);
    registry.syncWindowClipAndEntryBounds(target, !hadClipArea);
  } else {
    setHubSurfaceTransparent(target, true);
    placeBelowHubView(entry);
    // Only now: popups of a view that is sized outside a window open in the wrong place.
    registry.setBounds(tabKey, slot);
    registry.detachVisibleSiblings(target, entry);
  }
  return registry.toSnapshot(entry);
}

function placeBelowHubView({ view, parentWindow }: WcvTabEntry): void {
  const { contentView } = parentWindow;
  const others = contentView.children.filter((child) => child !== view);
  const hubView = getHubView(parentWindow);
  const index = hubView ? others.indexOf(hubView) : -1;
  placeAt(contentView, view, index < 0 ? others.length : index);
  if (hubView && index < 0) contentView.addChildView(hubView);
}

/** Makes the view the clip's lowest child unless it is in there. */
function addToClip(entry: WcvTabEntry): boolean {
  const { view, parentWindow } = entry;
  const clipView = getHubClipView(parentWindow);
  if (!clipView || clipView.children.includes(view)) return false;
  entry.appliedBoundsDip = undefined;
  view.setVisible(false);
  placeAt(clipView, view, 0);
  return true;
}

export function hide(registry: WcvBrowserRegistry, tabKey: string): void {
  registry.mutate(tabKey, (entry) => {
    const { activeRequestedTabByWindow } = registry;
    if (activeRequestedTabByWindow.get(entry.parentWindow) === tabKey) {
      activeRequestedTabByWindow.delete(entry.parentWindow);
    }
    registry.detachView(entry);
  });
}

export function detachVisibleSiblings(
  registry: WcvBrowserRegistry,
  window: HubWindow,
  spared?: WcvTabEntry,
): void {
  for (const entry of registry.getEntriesForWindow(window)) {
    if (entry.visible && entry !== spared) registry.detachView(entry);
  }
}

/** Takes the tab from the user's eyes and ears. */
export function detachView(registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  const { guest, parentWindow, webContentsId } = entry;
  // Otherwise it counts as shown until it is parked, so that fullscreen gives its place back first.
  if (getHubClipView(parentWindow)) entry.visible = false;
  guestPromptController.cancelForGuest(webContentsId);
  if (entry.htmlFullscreen) registry.clearHtmlFullscreen(entry, true);
  if (!guest.isDestroyed()) {
    dismissNativeGuestPopups(guest, { shouldStillDismiss: () => !entry.visible });
    guest.setAudioMuted(true);
  }
  registry.parkHiddenView(entry);
}

/** Puts a hidden tab where it goes on painting unseen. */
export function parkHiddenView(registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  const { guest, parentWindow, webContentsId } = entry;
  entry.visible = false;
  entry.isSlotTransitioning = false;
  registry.clearSlotTransitionTimer(entry);
  deviceChooserController.cancelForGuest(webContentsId);
  if (guest.isDestroyed()) removeFromWindow(entry);
  if (getHubClipView(parentWindow)) parkInClip(registry, entry);
  else if (!guest.isDestroyed()) parkBelowCurtain(registry, entry);
}

function parkInClip(registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  const { guest, view, parentWindow } = entry;
  registry.clearClipRevealTimer(entry);
  if (!guest.isDestroyed()) {
    if (!registry.isStreamKeepaliveEntry(entry)) view.setVisible(false);
    if (addToClip(entry)) {
      registry.applyClipInnerBounds(entry, registry.resolveInnerSlotSize(parentWindow));
    }
  }
  registry.syncWindowClipAndEntryBounds(parentWindow);
}

/** The last one parked lies highest, but none covers a tab that a remote viewer watches. */
function parkBelowCurtain(registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  const { view, parentWindow } = entry;
  const curtain = getHubCurtainView(parentWindow);
  entry.appliedBoundsDip = undefined;
  if (!curtain || parentWindow.isDestroyed()) return removeFromWindow(entry);
  const { contentView } = parentWindow;
  const others = contentView.children.filter((child) => child !== view);
  const hidden = others.slice(0, Math.max(0, others.indexOf(curtain)));
  const streamed = registry
    .getEntriesForWindow(parentWindow)
    .filter((other) => !other.visible && registry.isStreamKeepaliveEntry(other));
  const streamedViews = new Set<View>(streamed.map((other) => other.view));
  const lowestStreamed = registry.isStreamKeepaliveEntry(entry)
    ? -1
    : hidden.findIndex((child) => streamedViews.has(child));
  placeAt(contentView, view, lowestStreamed < 0 ? hidden.length : lowestStreamed);
  view.setBounds(registry.resolveHiddenBounds(entry));
}

/** A parked tab keeps its size as far as the window allows. */
export function resolveHiddenBounds(_registry: WcvBrowserRegistry, entry: WcvTabEntry): Rectangle {
  const { parentWindow, boundsDip, lastNonZeroSize } = entry;
  const [limitWidth = 0, limitHeight = 0] = parentWindow.getContentSize();
  const wanted = lastNonZeroSize ?? DEFAULT_HIDDEN_WCV_BOUNDS;
  const [x, width] = fit(boundsDip?.x, boundsDip?.width, wanted.width, limitWidth);
  const [y, height] = fit(boundsDip?.y, boundsDip?.height, wanted.height, limitHeight);
  return { x, y, width, height };
}

function fit(start = 0, slotLength = 0, wanted: number, limit: number): [number, number] {
  const length = Math.max(1, limit > 0 ? Math.min(wanted, limit) : wanted);
  const from = slotLength > 0 ? start : 0;
  return [Math.max(0, limit > 0 ? Math.min(from, limit - length) : from), length];
}

/** Puts a hidden tab above others that would cover its picture. */
export function prepareHiddenCapture(registry: WcvBrowserRegistry, tabKey: string): void {
  const entry = registry.entries.get(tabKey);
  if (entry && !entry.visible && !entry.guest.isDestroyed()) registry.parkHiddenView(entry);
}

/** Forgets what the window's page wanted to see, and hides what it sees. */
export function cancelWindowShowRequests(registry: WcvBrowserRegistry, window: HubWindow): void {
  registry.windowResetEpoch.set(window, (registry.windowResetEpoch.get(window) ?? 0) + 1);
  registry.activeRequestedTabByWindow.delete(window);
  const shown = registry.getEntriesForWindow(window).filter(({ visible }) => visible);
  for (const { tabKey } of shown) registry.hide(tabKey);
  if (shown.length === 0) registry.syncWindowClipAndEntryBounds(window);
}

/** Brings an evicted tab back and shows it, unless the page wants something else by then. */
export async function rehydrateEvictedAndShow(
  registry: WcvBrowserRegistry,
  window: HubWindow,
  hubSender: WebContents,
  tabKey: string,
  slot: Rectangle,
  options?: WcvBoundsOptions,
): Promise<WcvTabSnapshot | null> {
  const { activeRequestedTabByWindow, windowResetEpoch } = registry;
  if (!registry.hasEvicted(tabKey, hubSender.id)) return null;
  const epoch = windowResetEpoch.get(window);
  activeRequestedTabByWindow.set(window, tabKey);
  registry.detachVisibleSiblings(window);
  registry.syncWindowClipAndEntryBounds(window);

  const tab = await registry.rehydrateEvicted(window, hubSender, tabKey);
  const entry = registry.entries.get(tabKey);
  if (!tab || entry?.webContentsId !== tab.webContentsId) return null;
  if (window.isDestroyed() || hubSender.isDestroyed()) {
    registry.dispose(tabKey);
    return null;
  }
  const isWanted = activeRequestedTabByWindow.get(window) === tabKey;
  if (isWanted && windowResetEpoch.get(window) === epoch) {
    const [place, more] = newestPlace(entry) ?? [slot, options];
    return registry.show(tabKey, place, window, more);
  }
  // A newer request for the same tab shows it itself.
  if (isWanted) registry.syncWindowClipAndEntryBounds(window);
  else registry.hide(tabKey);
  return null;
}

/** Where the page has put the tab since it was made. It won't say so again. */
function newestPlace(entry: WcvTabEntry): [Rectangle, WcvBoundsOptions] | undefined {
  const { boundsDip, contentSizeDip, isSlotTransitioning: isTransitioning } = entry;
  if (!boundsDip) return undefined;
  const { width: contentWidth, height: contentHeight } = contentSizeDip ?? boundsDip;
  return [boundsDip, { contentWidth, contentHeight, isTransitioning }];
}

export function setUserMuted(registry: WcvBrowserRegistry, tabKey: string, muted: boolean): void {
  if (muted) registry.userMutedTabs.add(tabKey);
  else registry.userMutedTabs.delete(tabKey);
  const entry = registry.entries.get(tabKey);
  if (entry && !entry.guest.isDestroyed()) entry.guest.setAudioMuted(muted || !entry.visible);
}

export function isUserMuted(registry: WcvBrowserRegistry, tabKey: string): boolean {
  return registry.userMutedTabs.has(tabKey);
}
