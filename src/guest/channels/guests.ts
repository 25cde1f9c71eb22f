import type { WebContents } from 'electron';
import type { SenderEvent } from '../../windows/ipc/channelHandlers.ts';
import { isValidWebContentsId } from '../agentControl.ts';
import { getConfiguredWebview, isOwnedBrowserGuestWebContents } from '../configuredGuests.ts';

export function requireGuestId(id: unknown): asserts id is number {
  if (!isValidWebContentsId(id)) throw new Error(`Invalid webContentsId: ${id}`);
}

/** The guest with this id, if it belongs to the Hub page that asks. */
export function findOwnedGuest(sender: WebContents, id: number): WebContents | undefined {
  const guest = getConfiguredWebview(id)?.guest;
  return isOwnedBrowserGuestWebContents(guest, sender.id) ? guest : undefined;
}

export function resolveOwnedGuest(sender: WebContents, id: number): WebContents {
  if (!getConfiguredWebview(id)) throw new Error(`Invalid or non-webview webContents id: ${id}`);
  const guest = findOwnedGuest(sender, id);
  if (!guest) throw notOwned(id);
  return guest;
}

export const notOwned = (id: number) =>
  new Error(`WebContents ${id} is not owned by the calling renderer`);

/** Whether the call comes from the Hub page itself, not from a frame in it. Its document may have gone since. */
export const isTopLevel = ({ sender, senderFrame }: SenderEvent) =>
  !senderFrame || senderFrame === sender.mainFrame;
