import type { WebContents } from 'electron';
import { isRemoteContents } from '../backends.ts';
import {
  getFocusedHubWindow,
  getHubWebContents,
  getHubWindows,
  getLocalHubWindows,
  type HubWindow,
  resolveHubWindowFromWebContents,
} from '../registry.ts';
import type { Guard, SenderEvent } from './channelHandlers.ts';

/** Refuses pages of SSH hosts. */
export const localOnly: Guard = (channel, { sender }) => {
  if (isRemoteContents(sender)) throw new Error(`${channel} is not available in SSH windows`);
};

/** Refuses all but the main frame of a local window's Hub page. */
export const hubPageOnly: Guard = (_channel, { sender, senderFrame }) => {
  if (sender.isDestroyed() || sender.getType() !== 'window' || senderFrame?.parent) {
    throw new Error('Unauthorized WCV IPC caller');
  }
  if (isRemoteContents(sender)) throw new Error('Unauthorized WCV IPC caller: SSH window');
  if (getHubWebContents(resolveHubWindowFromWebContents(sender)) !== sender) {
    throw new Error('Unauthorized WCV IPC window sender');
  }
};

/** The window that the sender belongs to. Undefined if it has closed. */
export function windowForSender(sender: WebContents): HubWindow | undefined {
  const window = resolveHubWindowFromWebContents(sender);
  return window?.isDestroyed() ? undefined : window;
}

/** The window on which a page's command acts: the focused one, but for a page of an SSH host only its own. */
export function getTargetHubWindow(sender: WebContents): HubWindow | undefined {
  if (isRemoteContents(sender)) return windowForSender(sender);
  return getFocusedHubWindow() ?? getHubWindows()[0];
}

/** Whether a message comes from the main frame, and from the document that it still shows. */
export const isMainFrame = ({ sender, senderFrame }: SenderEvent) =>
  !sender.isDestroyed() && senderFrame !== null && senderFrame === sender.mainFrame;

/** Whether a message comes from the main frame of a local window's Hub page. */
export function isLocalHubTopFrame(event: SenderEvent): boolean {
  if (!isMainFrame(event)) return false;
  return getLocalHubWindows().some((window) => getHubWebContents(window) === event.sender);
}
