/*
 * Ends tabs one at a time or for a whole window, and clears what the registry holds about them.
 * Forgetting a key comes before closing its tab, as it finds the window through the entry that
 * closing deletes. Closing first notes what it needs to know of the tab, then takes it out of
 * fullscreen, the window and the registry's maps, and only then closes the guest and lays out the
 * window again.
 */
import { deviceChooserController } from '../../guest/devices/deviceChooser.ts';
import { guestWebMcpController } from '../../guest/pageTools/guestWebMcpController.ts';
import { guestPromptController } from '../../guest/prompts/guestPromptController.ts';
import { dismissNativeGuestPopups } from '../../guest/scripts/nativePopups.ts';
import { getHubClipView, getHubWebContents, type HubWindow } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import { removeFromWindow } from '../viewTree.ts';
import type { WcvTabEntry } from './tab.ts';

/** Ends the tab. One that is to come back keeps what is remembered of it. */
export function dispose(registry: WcvBrowserRegistry, tabKey: string, clearEvicted = true): void {
  const entry = registry.entries.get(tabKey);
  registry.rehydrating.delete(tabKey);
  if (clearEvicted) forgetKey(registry, tabKey);
  if (entry) closeTab(registry, entry);
}

function forgetKey(registry: WcvBrowserRegistry, tabKey: string): void {
  const { entries, evicted, activeRequestedTabByWindow } = registry;
  // An evicted tab has no entry, but its record still names the window.
  const window = (entries.get(tabKey) ?? evicted.get(tabKey))?.parentWindow;
  // Another tab may have been requested since, and that request must stay.
  if (window && activeRequestedTabByWindow.get(window) === tabKey) {
    activeRequestedTabByWindow.delete(window);
  }
  evicted.delete(tabKey);
  registry.userMutedTabs.delete(tabKey);
}

function closeTab(registry: WcvBrowserRegistry, entry: WcvTabEntry): void {
  const { tabKey, guest, webContentsId, parentWindow } = entry;
  // These three are read before the steps below reset the flags and close the guest, after which
  // the answers would be lost.
  const wasSeen = entry.visible || entry.remoteStreamActive;
  const isClipped = getHubClipView(parentWindow) !== undefined;
  const hadKeyboard = !guest.isDestroyed() && guest.isFocused();
  registry.clearFindTokens(entry);
  registry.clearClipRevealTimer(entry);
  registry.clearSlotTransitionTimer(entry);
  entry.remoteStreamActive = false;
  entry.remoteControlActive = false;
  // In a clipped window the tab counts as hidden before it leaves fullscreen, in others only
  // afterwards; `hideTab` keeps the same order.
  if (isClipped) entry.visible = false;
  if (entry.htmlFullscreen) registry.clearHtmlFullscreen(entry, false);
  entry.visible = false;

  guestPromptController.cancelForGuest(webContentsId);
  dismissNativeGuestPopups(guest);
  registry.options.dialogController.disposeGuest(guest);
  removeFromWindow(entry);
  registry.entries.delete(tabKey);
  registry.byWebContentsId.delete(webContentsId);
  guestWebMcpController.noteGuestDisposed(webContentsId);
  // Both maps have let go of the tab by now, so a lookup made while the guest closes finds no
  // entry.
  if (!guest.isDestroyed()) guest.close();
  deviceChooserController.cancelForGuest(webContentsId);
  // Else nobody would have it.
  if (hadKeyboard) getHubWebContents(parentWindow)?.focus();

  if (!isClipped || parentWindow.isDestroyed()) return;
  registry.syncWindowClipAndEntryBounds(parentWindow);
  if (wasSeen) registry.notifyClipVisibilityChanged(parentWindow, 'disposed');
}

/** Ends all tabs of a window that has closed. */
export function disposeForWindow(registry: WcvBrowserRegistry, win: HubWindow): void {
  // Counts up from 0, so a number noted before the window's reset differs from the one after it.
  registry.windowResetEpoch.set(win, (registry.windowResetEpoch.get(win) ?? 0) + 1);
  registry.activeRequestedTabByWindow.delete(win);
  registry.windowSlotBounds.delete(win);
  for (const tabs of [registry.entries, registry.evicted]) {
    // Goes through a copy, as disposing deletes from these maps. The copy of `evicted` is made
    // only after the open tabs are done.
    for (const [tabKey, { parentWindow }] of [...tabs]) {
      if (parentWindow === win) registry.dispose(tabKey);
    }
  }
}
