import type { WebContents } from 'electron';
import type { SenderEvent } from '../../windows/ipc/registerHandlers.ts';
import { getConfiguredWebview, isOwnedBrowserGuestWebContents } from '../configuredGuests.ts';

export const isGuestId = (id: unknown): id is number => Number.isInteger(id) && Number(id) > 0;

export function requireGuestId(id: unknown): asserts id is number {
  if (!isGuestId(id)) throw new Error(`Invalid webContentsId: ${id}`);
}

/** Nothing for a guest of another page. */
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

/** Whether no frame inside the page speaks. The document that spoke may have gone since. */
export const isTopLevel = ({ sender, senderFrame }: SenderEvent) =>
  !senderFrame || senderFrame === sender.mainFrame;
