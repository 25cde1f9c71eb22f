/**
 * Parks hidden tabs, which go on working for the agent: in a two-layer window below the curtain view, in a
 * three-layer window invisibly in the clip view.
 */
import type { Rectangle, View } from 'electron';
import { deviceChooserController } from '../../guest/devices/deviceChooser.ts';
import { guestPromptController } from '../../guest/prompts/guestPromptController.ts';
import { dismissNativeGuestPopups } from '../../guest/scripts/nativePopups.ts';
import { getHubCurtainView, getHubView, getHubWebContents } from '../../windows/registry.ts';
import { placeAt, removeFromWindow } from '../viewTree.ts';
import { sizeInClip } from './clipGeometry.ts';
import { DEFAULT_HIDDEN_WCV_BOUNDS } from './contentSize.ts';
import { leaveFullscreen } from './htmlFullscreen.ts';
import type { WcvTabEntry } from './tab.ts';

/** Hides and mutes the tab. */
export function hideTab(tab: WcvTabEntry): void {
  const { guest, webContentsId, pane, parentWindow } = tab;
  // In a three-layer window the view stack moves the focus, perhaps only once the catcher is hidden.
  const givesKeyboard = !pane.clip && tab.hasKeyboard;
  // In a two-layer window the tab counts as shown until it is parked: leaving fullscreen must resize it.
  if (pane.clip) tab.visible = false;
  guestPromptController.cancelForGuest(webContentsId);
  if (tab.htmlFullscreen) leaveFullscreen(tab, true);
  if (!guest.isDestroyed()) {
    dismissNativeGuestPopups(guest, { shouldStillDismiss: () => !tab.visible });
    guest.setAudioMuted(true);
  }
  parkTab(tab);
  if (givesKeyboard) getHubWebContents(parentWindow)?.focus();
}

/** Puts a hidden tab where it goes on painting without being seen. */
export function parkTab(tab: WcvTabEntry): void {
  const { registry, guest, webContentsId, pane } = tab;
  tab.visible = false;
  tab.slide.set(false);
  deviceChooserController.cancelForGuest(webContentsId);
  registry.options.passkeys?.cancelForGuest(webContentsId);
  if (guest.isDestroyed()) removeFromWindow(tab);
  if (pane.clip) parkInClip(tab);
  else if (!guest.isDestroyed()) parkBelowCurtain(tab);
}

function parkInClip(tab: WcvTabEntry): void {
  const { guest, view, pane, isWatched } = tab;
  tab.reveal.stopTimeout();
  if (!guest.isDestroyed()) {
    if (!isWatched) view.setVisible(false);
    if (putIntoClip(tab)) sizeInClip(tab, pane.sizeFor());
  }
  pane.layOut();
}

/** Adds the tab's view to the clip view, at the bottom. False if it is in there already. */
export function putIntoClip(tab: WcvTabEntry): boolean {
  const { view, pane } = tab;
  const { clip } = pane;
  if (!clip || clip.children.includes(view)) return false;
  tab.appliedBoundsDip = undefined;
  view.setVisible(false);
  placeAt(clip, view, 0);
  return true;
}

/** The tab parked last lies on top, but below all tabs that remote viewers watch. */
function parkBelowCurtain(tab: WcvTabEntry): void {
  const { view, parentWindow, pane } = tab;
  const curtain = getHubCurtainView(parentWindow);
  tab.appliedBoundsDip = undefined;
  if (!curtain || parentWindow.isDestroyed()) return removeFromWindow(tab);
  const { contentView } = parentWindow;
  const others = contentView.children.filter((child) => child !== view);
  const hidden = others.slice(0, Math.max(0, others.indexOf(curtain)));
  const watched = pane.tabs.filter(({ visible, isWatched }) => !visible && isWatched);
  const watchedViews = new Set<View>(watched.map((other) => other.view));
  const lowestWatched = tab.isWatched ? -1 : hidden.findIndex((child) => watchedViews.has(child));
  placeAt(contentView, view, lowestWatched < 0 ? hidden.length : lowestWatched);
  view.setBounds(hiddenBounds(tab));
}

/** The bounds of a parked tab: its last size and place, as far as the window has room. */
function hiddenBounds({ pane, boundsDip, lastNonZeroSize }: WcvTabEntry): Rectangle {
  const [limitWidth = 0, limitHeight = 0] = pane.contentSize;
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

export function placeBelowHubView({ view, parentWindow }: WcvTabEntry): void {
  const { contentView } = parentWindow;
  const others = contentView.children.filter((child) => child !== view);
  const hubView = getHubView(parentWindow);
  const index = hubView ? others.indexOf(hubView) : -1;
  placeAt(contentView, view, index < 0 ? others.length : index);
  if (hubView && index < 0) contentView.addChildView(hubView);
}
