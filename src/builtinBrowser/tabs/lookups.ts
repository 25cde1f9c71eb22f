/** Questions about tabs, and the small settings of a tab. */
import type { WebContents } from 'electron';
import { deviceChooserController } from '../../guest/devices/deviceChooser.ts';
import type { GuestHostContext } from '../../guest/hostContext.ts';
import type { HubWindow } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import type { WcvTabEntry } from './tab.ts';

export function now(registry: WcvBrowserRegistry): number {
  return registry.options.now();
}

/**
 * The entry may be one whose guest is already destroyed; `liveEntry` is the lookup that rules this
 * out.
 */
export function getEntry(registry: WcvBrowserRegistry, tabKey: string) {
  return registry.entries.get(tabKey);
}

export function getEntryByWebContentsId(registry: WcvBrowserRegistry, webContentsId: number) {
  return registry.byWebContentsId.get(webContentsId);
}

export function getEntriesForWindow(registry: WcvBrowserRegistry, win: HubWindow): WcvTabEntry[] {
  return [...registry.entries.values()].filter(({ parentWindow }) => parentWindow === win);
}

/**
 * An entry can still be in the map after its guest was destroyed. The checks below go through
 * here, so that such a tab counts as absent.
 */
function liveEntry(registry: WcvBrowserRegistry, webContentsId: number) {
  const entry = registry.byWebContentsId.get(webContentsId);
  return entry && !entry.guest.isDestroyed() ? entry : undefined;
}

export function isRegisteredWcv(registry: WcvBrowserRegistry, webContentsId: number): boolean {
  return liveEntry(registry, webContentsId) !== undefined;
}

export function isOwnedBySender(
  registry: WcvBrowserRegistry,
  webContentsId: number,
  senderId?: WebContents['id'],
): boolean {
  // Without the first check, an unknown tab and a missing sender would both be undefined, and so
  // equal: the answer would be true for a tab that doesn't exist.
  return senderId !== undefined && liveEntry(registry, webContentsId)?.hubSenderId === senderId;
}

/** Whom the tab's page may ask to choose a device. */
export function resolveDeviceChooserHost(
  registry: WcvBrowserRegistry,
  webContentsId: number,
): GuestHostContext | null {
  // Null for an unknown or destroyed guest. Otherwise the values are copied at the time of the
  // call and don't follow later changes of the tab.
  const entry = liveEntry(registry, webContentsId);
  if (!entry) return null;
  const { hubSender, tabKey, visible, isAgentStepActive } = entry;
  return { hostSender: hubSender, tabKey, visible, isAgentStepActive };
}

export function setPinned(registry: WcvBrowserRegistry, tabKey: string, pinned: boolean): void {
  registry.mutate(tabKey, (entry) => {
    entry.pinned = pinned;
    // Unpinning doesn't take this back: once pinned, a tab keeps the mark.
    if (pinned) entry.everAgentOwned = true;
  });
}

/** Changes a living tab, and draws the consequences that any change may have. */
export function mutate(
  registry: WcvBrowserRegistry,
  tabKey: string,
  change: (entry: WcvTabEntry) => void,
): void {
  const entry = registry.entries.get(tabKey);
  // A key without an entry, such as that of an evicted tab, is ignored, and nothing is evicted
  // either.
  if (!entry) return;
  change(entry);
  // Read after the change, so a change that itself starts an agent step also cancels an open
  // device chooser.
  if (entry.isAgentStepActive) {
    deviceChooserController.cancelForGuest(entry.webContentsId);
  }
  registry.evictHiddenIfNeeded();
}
