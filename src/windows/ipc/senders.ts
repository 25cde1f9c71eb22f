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
import type { Guard, SenderEvent } from './registerHandlers.ts';

/** An SSH window's page is served by its host, and may do less than the local one. */
export const localOnly: Guard = (channel, { sender }) => {
  if (isRemoteContents(sender)) throw new Error(`${channel} is not available in SSH windows`);
};

/** Lets through the Hub page of a local window. */
export const hubPageOnly: Guard = (_channel, { sender, senderFrame }) => {
  if (sender.isDestroyed() || sender.getType() !== 'window' || senderFrame?.parent) {
    throw new Error('Unauthorized WCV IPC caller');
  }
  if (isRemoteContents(sender)) throw new Error('Unauthorized WCV IPC caller: SSH window');
  if (getHubWebContents(resolveHubWindowFromWebContents(sender)) !== sender) {
    throw new Error('Unauthorized WCV IPC window sender');
  }
};

/** The sender's own window, if it is open. */
export function windowForSender(sender: WebContents): HubWindow | undefined {
  const window = resolveHubWindowFromWebContents(sender);
  return window?.isDestroyed() ? undefined : window;
}

/** The window that a command means: the one in front, but an SSH page reaches only its own. */
export function getTargetHubWindow(sender: WebContents): HubWindow | undefined {
  if (isRemoteContents(sender)) return windowForSender(sender);
  return getFocusedHubWindow() ?? getHubWindows()[0];
}

/** Whether the page itself speaks, and not a frame in it or a document that has gone since. */
export const isMainFrame = ({ sender, senderFrame }: SenderEvent) =>
  !sender.isDestroyed() && senderFrame !== null && senderFrame === sender.mainFrame;

/** Whether a message comes from the main frame of a local window's Hub page. */
export function isLocalHubTopFrame(event: SenderEvent): boolean {
  if (!isMainFrame(event)) return false;
  return getLocalHubWindows().some((window) => getHubWebContents(window) === event.sender);
}
