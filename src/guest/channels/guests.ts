import { type WebContents, webContents } from 'electron';
import type { SenderEvent } from '../../windows/ipc/registerHandlers.ts';
import type { Tabs } from './controllers.ts';

export const isGuestId = (id: unknown): id is number => Number.isInteger(id) && Number(id) > 0;

export function requireGuestId(id: unknown): asserts id is number {
  if (!isGuestId(id)) throw new Error(`Invalid webContentsId: ${id}`);
}

/** The page of a built-in browser tab: a registered tab view, or a guest embedded in a page. */
export function findGuest(id: number, tabs: Tabs): WebContents | undefined {
  const guest = webContents.fromId(id);
  if (!guest || guest.isDestroyed()) return undefined;
  return guest.getType() === 'webview' || tabs.isRegisteredWcv(id) ? guest : undefined;
}

export function ownsGuest(sender: WebContents, guest: WebContents, tabs: Tabs): boolean {
  if (tabs.isRegisteredWcv(guest.id)) return tabs.isOwnedBySender(guest.id, sender.id);
  return guest.hostWebContents?.id === sender.id;
}

export function resolveOwnedGuest(sender: WebContents, id: number, tabs: Tabs): WebContents {
  const guest = findGuest(id, tabs);
  if (!guest) throw new Error(`Invalid or non-webview webContents id: ${id}`);
  if (!ownsGuest(sender, guest, tabs)) throw notOwned(id);
  return guest;
}

export const notOwned = (id: number) =>
  new Error(`WebContents ${id} is not owned by the calling renderer`);

/** Whether no frame inside the page speaks. The document that spoke may have gone since. */
export const isTopLevel = ({ sender, senderFrame }: SenderEvent) =>
  !senderFrame || senderFrame === sender.mainFrame;
