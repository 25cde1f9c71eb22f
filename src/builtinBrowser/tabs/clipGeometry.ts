/**
 * Where tabs are in their window. A three-layer window has a clip view, which stands where the page
 * wants the tab and crops it; the tab inside keeps the size it lays out at.
 */
import type { Rectangle, Size, View } from 'electron';
import { dismissNativeGuestPopups } from '../../guest/scripts/nativePopups.ts';
import { placeAt } from '../viewTree.ts';
import type { BrowserPane } from './browserPane.ts';
import { clampContentToClip, DEFAULT_HIDDEN_WCV_BOUNDS, hasArea } from './contentSize.ts';
import type { WcvBoundsOptions, WcvTabEntry } from './tab.ts';

const whole = (value: number) => (Number.isFinite(value) ? Math.round(value) || 0 : 0);
const larger = (a: Size, b: Size): Size => ({
  width: Math.max(a.width, b.width),
  height: Math.max(a.height, b.height),
});
const isSameRectangle = (a: Rectangle, b?: Rectangle) =>
  b !== undefined && a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;

/** Gives the tab its place in the window. */
export function placeTab(tab: WcvTabEntry, slot: Rectangle, options?: WcvBoundsOptions): void {
  if (tab.pane.clip) {
    moveInClip(tab, slot, options);
    return;
  }
  const bounds = recordPlace(tab, slot, options);
  if (!tab.visible || tab.guest.isDestroyed()) return;
  if (tab.htmlFullscreen) {
    tab.appliedBoundsDip = undefined;
    tab.view.setBounds(fullscreenBounds(tab));
  } else {
    applyBounds(tab, bounds);
  }
}

function applyBounds(tab: WcvTabEntry, bounds: Rectangle): void {
  if (isSameRectangle(bounds, tab.appliedBoundsDip)) return;
  tab.appliedBoundsDip = bounds;
  tab.view.setBounds(bounds);
}

/** Sizes the tab within the clip. */
export const sizeInClip = (tab: WcvTabEntry, { width, height }: Size): void =>
  applyBounds(tab, { x: 0, y: 0, width, height });

function moveInClip(tab: WcvTabEntry, slot: Rectangle, options?: WcvBoundsOptions): void {
  const { pane } = tab;
  const appearance = () => `${tab.reveal.isRevealed} ${tab.hasClipSurface}`;
  const before = appearance();
  const hadArea = hasArea(pane.shown?.boundsDip);
  const bounds = recordPlace(tab, slot, options);
  const opensPane = hasArea(bounds) && !pane.shown;
  if (!tab.visible && !opensPane) return;
  if (tab.visible && hasArea(bounds)) tab.reveal.startTimeout();
  pane.layOut(!hadArea);
  if (appearance() !== before) pane.notifyChange('bounds-changed');
}

/** Keeps the place in whole DIP and returns it. */
export function recordPlace(
  tab: WcvTabEntry,
  slot: Rectangle,
  options: WcvBoundsOptions = {},
): Rectangle {
  const bounds = {
    x: whole(slot.x),
    y: whole(slot.y),
    width: Math.max(0, whole(slot.width)),
    height: Math.max(0, whole(slot.height)),
  };
  if (!hasArea(bounds) && !tab.htmlFullscreen && !tab.guest.isDestroyed()) {
    const shouldStillDismiss = () => !tab.visible || !hasArea(tab.boundsDip);
    dismissNativeGuestPopups(tab.guest, { shouldStillDismiss });
  }
  tab.boundsDip = bounds;
  if (tab.pane.clip) recordContentSize(tab, bounds, options);
  else if (hasArea(bounds)) tab.lastNonZeroSize = { width: bounds.width, height: bounds.height };
  return bounds;
}

function recordContentSize(
  tab: WcvTabEntry,
  bounds: Rectangle,
  { contentWidth = 0, contentHeight = 0, isTransitioning = false }: WcvBoundsOptions,
): void {
  const { pane, slide } = tab;
  slide.set(isTransitioning);
  const wanted = {
    width: whole(contentWidth) > 0 ? whole(contentWidth) : bounds.width,
    height: whole(contentHeight) > 0 ? whole(contentHeight) : bounds.height,
  };
  // A tab whose pane closes opens again in the size it had.
  const size = isTransitioning || !hasArea(bounds) ? wanted : clampContentToClip(wanted, bounds);
  if (!hasArea(size)) return;
  tab.contentSizeDip = size;
  if (tab.visible || !pane.shown || !pane.slot) {
    pane.slot = { x: bounds.x, y: bounds.y, ...size };
  }
}

/** Lays out the window's clip and the tabs in it anew. */
export function layOutClip(pane: BrowserPane, clip: View, bypassRatchet: boolean): void {
  const { shown, tabs } = pane;
  const watched = tabs.filter(
    (tab) => tab !== shown && !tab.guest.isDestroyed() && keepPainting(tab, clip),
  );
  if (shown) layOutShownTab(shown, clip, bypassRatchet);
  else layOutWatchedTabs(pane, clip, watched);
}

/** Hides the tab unless somebody watches it from afar. */
function keepPainting(tab: WcvTabEntry, clip: View): boolean {
  const { view, isWatched } = tab;
  if (isWatched && !clip.children.includes(view)) {
    tab.appliedBoundsDip = undefined;
    placeAt(clip, view, 0);
  }
  if (isWatched && !hasArea(tab.appliedBoundsDip))
    sizeInClip(tab, tab.pane.sizeFor(tab.wantedSize));
  view.setVisible(isWatched);
  return isWatched;
}

function layOutWatchedTabs(pane: BrowserPane, clip: View, watched: WcvTabEntry[]): void {
  const [first] = watched;
  if (first) {
    const { width, height } = watched
      .flatMap(({ appliedBoundsDip }) => appliedBoundsDip ?? [])
      .reduce(larger, pane.sizeFor(first.wantedSize));
    clip.setBounds({ x: 0, y: 0, width, height });
  }
  clip.setVisible(first !== undefined);
}

function layOutShownTab(tab: WcvTabEntry, clip: View, bypassRatchet: boolean): void {
  const { view, boundsDip, htmlFullscreen, isAgentStepActive, appliedBoundsDip } = tab;
  const slot = hasArea(boundsDip) ? boundsDip : undefined;
  const fullscreen = htmlFullscreen ? fullscreenBounds(tab) : undefined;
  // Pictures and points of an agent's step hold for its whole length.
  const isFrozen = isAgentStepActive && !fullscreen && hasArea(appliedBoundsDip);
  if (!isFrozen) sizeInClip(tab, fullscreen ?? innerSize(tab, slot, bypassRatchet));
  const place = fullscreen ?? slot;
  if (place) clip.setBounds(place);
  const isRevealed = place !== undefined && tab.reveal.isReady;
  if (isRevealed && clip.children.at(-1) !== view) clip.addChildView(view);
  view.setVisible(isRevealed);
  clip.setVisible(isRevealed);
  if (isRevealed) tab.shownInVisibleClip = true;
}

/** While the pane slides the page only grows, so that it lays out once and not at every step. */
function innerSize(tab: WcvTabEntry, slot: Size | undefined, bypassRatchet: boolean): Size {
  const { pane, slide, shownInVisibleClip, appliedBoundsDip } = tab;
  const content = pane.sizeFor(tab.wantedSize);
  const desired = slot ? larger(content, slot) : content;
  const isHeld = !bypassRatchet && slide.isOn && shownInVisibleClip;
  return isHeld && hasArea(appliedBoundsDip) ? larger(appliedBoundsDip, desired) : desired;
}

/** The whole window. */
export function fullscreenBounds({ pane, lastNonZeroSize }: WcvTabEntry): Rectangle {
  const { width, height } = lastNonZeroSize ?? DEFAULT_HIDDEN_WCV_BOUNDS;
  const [contentWidth, contentHeight] = pane.contentSize;
  const side = (length: number) => Math.max(1, Math.round(length));
  return { x: 0, y: 0, width: side(contentWidth ?? width), height: side(contentHeight ?? height) };
}
