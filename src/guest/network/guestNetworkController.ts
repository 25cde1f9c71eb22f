import type { WebContents } from 'electron';

/** Keeps a cleaned log of what guests load. */
export class GuestNetworkController {
  /** Called again for the same guest, it only moves the news to another page. */
  trackGuest(_guest: WebContents, _options: { sender: WebContents }): void {}
  getRequests(_guestId: number): unknown[] {
    return [];
  }
  clearRequests(_guestId: number): boolean {
    return false;
  }
}

export const guestNetworkController = new GuestNetworkController();
