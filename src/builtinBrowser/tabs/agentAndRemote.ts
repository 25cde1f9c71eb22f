/**
 * Who but the user acts on a tab: the agent, or somebody who watches or controls it from afar. The
 * user and the agent always win over a remote viewer. Refusals are silent.
 */
import { notifyGuestAgentControlArmed } from '../../guest/agentControl.ts';
import type { GuestHostContext } from '../../guest/hostContext.ts';
import { guestPromptController } from '../../guest/prompts/guestPromptController.ts';
import { getHubClipView } from '../../windows/registry.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import type { WcvTabEntry } from './tab.ts';

const STATE_CHANGED = 'remote-state-changed';

const isLive = (entry: WcvTabEntry | undefined): entry is WcvTabEntry =>
  entry !== undefined && !entry.guest.isDestroyed();

/**
 * A start is refused for a tab that is unknown, crashed or destroyed. A stop is refused for an
 * unknown one only, so that the flags of the others can still be cleared.
 */
export function setRemoteStreamActive(
  registry: WcvBrowserRegistry,
  tabKey: string,
  active: boolean,
): void {
  const entry = registry.entries.get(tabKey);
  if (!entry || (active && (entry.crashed || !isLive(entry)))) return;
  const isChange = entry.remoteStreamActive !== active;
  // A stop goes on without a change of the stream if control is still on: with the stream off and
  // control on, control is cleared and an event is sent, but nothing is placed or evicted.
  if (!isChange && (active || !entry.remoteControlActive)) return;
  entry.remoteStreamActive = active;
  if (!active) entry.remoteControlActive = false;
  if (isChange) {
    placeForViewers(registry, entry, active ? 'remote-stream-started' : 'remote-stream-stopped');
  }
  registry.emitGuestStateEvent(entry, STATE_CHANGED);
  if (isChange && !active) registry.evictHiddenIfNeeded();
}

/** A hidden tab that somebody watches must go on painting. */
function placeForViewers(registry: WcvBrowserRegistry, entry: WcvTabEntry, reason: string): void {
  const { parentWindow, view, visible } = entry;
  if (getHubClipView(parentWindow)) {
    if (parentWindow.isDestroyed()) return;
    registry.syncWindowClipAndEntryBounds(parentWindow);
  } else if (!visible && isLive(entry)) {
    if (entry.remoteStreamActive) view.setVisible(true);
    registry.parkHiddenView(entry);
  }
  if (!parentWindow.isDestroyed()) registry.notifyClipVisibilityChanged(parentWindow, reason);
}

/**
 * Checks the tab's state as well as the flag, so a flag that is still on after a crash or on a
 * destroyed guest reads as false.
 */
export function isRemoteStreamActive(registry: WcvBrowserRegistry, tabKey: string): boolean {
  const entry = registry.entries.get(tabKey);
  return isLive(entry) && entry.remoteStreamActive && !entry.crashed;
}

export function setRemoteControlActive(
  registry: WcvBrowserRegistry,
  tabKey: string,
  active: boolean,
): void {
  const entry = registry.entries.get(tabKey);
  if (!entry || entry.remoteControlActive === active) return;
  // These conditions bar a start only. A stop must work during an agent's step, since
  // setAgentStepActive revokes control when the step has already begun.
  if (active && (entry.crashed || entry.isAgentStepActive || !isLive(entry))) return;
  entry.remoteControlActive = active;
  registry.emitGuestStateEvent(entry, STATE_CHANGED);
  if (!active) registry.evictHiddenIfNeeded();
}

export function isRemoteControlActive(registry: WcvBrowserRegistry, tabKey: string): boolean {
  const entry = registry.entries.get(tabKey);
  return isLive(entry) && entry.remoteControlActive && !entry.crashed && !entry.isAgentStepActive;
}

/** Tells the listeners also of tabs that nobody controls: they may be about to. */
export function requestRemoteControlRevocation(
  registry: WcvBrowserRegistry,
  tabKey: string,
  reason = 'local-user-interaction',
): void {
  // Control ends before the listeners are told, so one that asks isRemoteControlActive gets false.
  // If control was off already, the flag stays as it is and the listeners are still called.
  registry.setRemoteControlActive(tabKey, false);
  notifyAll(registry.remoteControlRevokedListeners, tabKey, reason);
}

/**
 * The revocation listeners hear the reason first, then the disconnect listeners get the key. The
 * stream's own flag isn't touched here: it changes through setRemoteStreamActive.
 */
export function requestRemoteStreamDisconnect(registry: WcvBrowserRegistry, tabKey: string): void {
  registry.requestRemoteControlRevocation(tabKey, 'local-disconnect');
  notifyAll(registry.remoteStreamDisconnectListeners, tabKey);
}

/** Nothing that a listener does may hold up the user's own input. */
function notifyAll<Args extends unknown[]>(
  listeners: Set<(...args: Args) => void>,
  ...args: Args
): void {
  // Goes over a copy: a listener added during the round waits for the next one, and one removed
  // during it is still called.
  for (const listener of [...listeners]) {
    try {
      listener(...args);
    } catch {}
  }
}

export function onRemoteControlRevoked(
  registry: WcvBrowserRegistry,
  listener: (tabKey: string, reason: string) => void,
): () => void {
  // The listeners are a set: a function added twice is called once per round, and the first
  // remover to run takes it out.
  registry.remoteControlRevokedListeners.add(listener);
  return () => registry.remoteControlRevokedListeners.delete(listener);
}

export function onRemoteStreamDisconnectRequested(
  registry: WcvBrowserRegistry,
  listener: (tabKey: string) => void,
): () => void {
  registry.remoteStreamDisconnectListeners.add(listener);
  return () => registry.remoteStreamDisconnectListeners.delete(listener);
}

export function setAgentStepActive(
  registry: WcvBrowserRegistry,
  tabKey: string,
  active: boolean,
): void {
  if (!active) {
    endAgentStep(registry, tabKey);
    return;
  }
  const guestId = registry.entries.get(tabKey)?.webContentsId;
  if (guestId !== undefined) guestPromptController.cancelForGuest(guestId);
  registry.mutate(tabKey, (entry) => {
    entry.isAgentStepActive = true;
    entry.everAgentOwned = true;
    notifyGuestAgentControlArmed(entry.webContentsId);
    if (entry.htmlFullscreen) registry.clearHtmlFullscreen(entry, true);
  });
  // Comes after the step is flagged. From then on setRemoteControlActive refuses a start, so a
  // listener that asks for control at once can't get it back.
  registry.requestRemoteControlRevocation(tabKey, 'agent-step-started');
}

function endAgentStep(registry: WcvBrowserRegistry, tabKey: string): void {
  registry.mutate(tabKey, (entry) => {
    // Read before the flag is cleared, so that ending a step that never began causes no layout.
    const { isAgentStepActive, visible, parentWindow } = entry;
    entry.isAgentStepActive = false;
    // The page kept its size during the step.
    const mayResize = isAgentStepActive && visible && getHubClipView(parentWindow);
    if (mayResize && !parentWindow.isDestroyed()) {
      // The flag must be off by now, as layout holds the page's size while it is on. A page kept
      // at 700 DIP while its slot shrank to 500 can then take the slot's size.
      registry.syncWindowClipAndEntryBounds(parentWindow);
    }
  });
}

/**
 * A pinned tab counts as the agent's even between steps, unlike in isGuestAgentActive.
 */
export function isGuestAgentOwned(registry: WcvBrowserRegistry, webContentsId: number): boolean {
  const entry = registry.byWebContentsId.get(webContentsId);
  return isLive(entry) && (entry.isAgentStepActive || entry.pinned);
}

export function isGuestAgentActive(registry: WcvBrowserRegistry, webContentsId: number): boolean {
  const entry = registry.byWebContentsId.get(webContentsId);
  return isLive(entry) && entry.isAgentStepActive;
}

export function isTabEverAgentOwned(registry: WcvBrowserRegistry, tabKey: string): boolean {
  // An evicted tab has left the entries but keeps its mark. A key found in neither map gives
  // false.
  const tab = registry.entries.get(tabKey) ?? registry.evicted.get(tabKey);
  return tab?.everAgentOwned ?? false;
}

/** The Hub page that shows a person what the tab's page asks. */
export function resolvePromptHostContext(
  registry: WcvBrowserRegistry,
  webContentsId: number,
): GuestHostContext | null {
  const entry = registry.byWebContentsId.get(webContentsId);
  if (!isLive(entry)) return null;
  const { hubSender, tabKey, visible } = entry;
  // A hidden tab gets a context too, with visible false. Null is for a guest that is unknown or
  // destroyed.
  return { hostSender: hubSender, tabKey, visible };
}

export function openExternalUrl(registry: WcvBrowserRegistry, url: string): Promise<void> {
  return registry.options.openExternal(url);
}
