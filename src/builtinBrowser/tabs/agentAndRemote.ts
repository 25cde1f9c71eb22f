/** Who but the user acts on a tab: the agent, or somebody who watches or controls it from afar. */
import type { GuestHostContext } from '../../guest/hostContext.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';

export function setRemoteStreamActive(
  _registry: WcvBrowserRegistry,
  _tabKey: string,
  _active: boolean,
): void {}

export function isRemoteStreamActive(_registry: WcvBrowserRegistry, _tabKey: string): boolean {
  return false;
}

export function setRemoteControlActive(
  _registry: WcvBrowserRegistry,
  _tabKey: string,
  _active: boolean,
): void {}

export function isRemoteControlActive(_registry: WcvBrowserRegistry, _tabKey: string): boolean {
  return false;
}

export function requestRemoteControlRevocation(
  _registry: WcvBrowserRegistry,
  _tabKey: string,
  _reason = 'local-user-interaction',
): void {}

export function requestRemoteStreamDisconnect(
  _registry: WcvBrowserRegistry,
  _tabKey: string,
): void {}

export function onRemoteControlRevoked(
  registry: WcvBrowserRegistry,
  listener: (tabKey: string, reason: string) => void,
): () => void {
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
  _registry: WcvBrowserRegistry,
  _tabKey: string,
  _active: boolean,
): void {}

export function isGuestAgentOwned(_registry: WcvBrowserRegistry, _webContentsId: number): boolean {
  return false;
}

export function isGuestAgentActive(_registry: WcvBrowserRegistry, _webContentsId: number): boolean {
  return false;
}

export function isTabEverAgentOwned(_registry: WcvBrowserRegistry, _tabKey: string): boolean {
  return false;
}

export function resolvePromptHostContext(
  _registry: WcvBrowserRegistry,
  _webContentsId: number,
): GuestHostContext | null {
  return null;
}

export function openExternalUrl(registry: WcvBrowserRegistry, url: string): Promise<void> {
  return registry.options.openExternal(url);
}
