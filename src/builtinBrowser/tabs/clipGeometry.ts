/**
 * Places tabs in their window. In a three-layer window a clip view takes the slot that the Hub page has
 * for the tab, and crops the tab inside, which keeps the size that its page lays out at.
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

/** Moves the tab to its slot in the window. */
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

/** Sets the tab's size within the clip view. */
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

/** Stores the slot, rounded to whole DIP, as the tab's, and returns it. */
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
  // A pane that closes has no area: its tab keeps the size for the next time.
  const size = isTransitioning || !hasArea(bounds) ? wanted : clampContentToClip(wanted, bounds);
  if (!hasArea(size)) return;
  tab.contentSizeDip = size;
  if (tab.visible || !pane.shown || !pane.slot) {
    pane.slot = { x: bounds.x, y: bounds.y, ...size };
  }
}

/** Places the clip view of a three-layer window and the tabs in it. */
export function layOutClip(pane: BrowserPane, clip: View, bypassRatchet: boolean): void {
  const { shown, tabs } = pane;
  const watched = tabs.filter(
    (tab) => tab !== shown && !tab.guest.isDestroyed() && keepPainting(tab, clip),
  );
  if (shown) layOutShownTab(shown, clip, bypassRatchet);
  else layOutWatchedTabs(pane, clip, watched);
}

/** Hides the tab's view unless a remote viewer watches the tab. */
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
  // An agent's screenshots and click positions must stay valid during its step.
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

/** The size for the tab's page. While the pane slides, the page only grows, so that it lays out once. */
function innerSize(tab: WcvTabEntry, slot: Size | undefined, bypassRatchet: boolean): Size {
  const { pane, slide, shownInVisibleClip, appliedBoundsDip } = tab;
  const content = pane.sizeFor(tab.wantedSize);
  const desired = slot ? larger(content, slot) : content;
  const isHeld = !bypassRatchet && slide.isOn && shownInVisibleClip;
  return isHeld && hasArea(appliedBoundsDip) ? larger(appliedBoundsDip, desired) : desired;
}

/** The bounds of a tab in fullscreen: the window's whole content area. */
export function fullscreenBounds({ pane, lastNonZeroSize }: WcvTabEntry): Rectangle {
  const { width, height } = lastNonZeroSize ?? DEFAULT_HIDDEN_WCV_BOUNDS;
  const [contentWidth, contentHeight] = pane.contentSize;
  const side = (length: number) => Math.max(1, Math.round(length));
  return { x: 0, y: 0, width: side(contentWidth ?? width), height: side(contentHeight ?? height) };
}
