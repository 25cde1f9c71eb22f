import type { IpcMainEvent, Session, WebContents } from 'electron';
import type { GuestHostContext } from '../hostContext.ts';

/** Shows the `prompt` of a guest's page as a card of the Hub page. */
export class GuestPromptController {
  setHostResolver(_resolve: (guestId: number) => GuestHostContext | null): void {}
  setPromptVisibilityListener(_listener: (tabKey: string, open: boolean) => void): void {}
  /** Whether a prompt was open. */
  cancelForGuest(_guestId: number): boolean {
    return false;
  }

  setHostSubscribed(_page: WebContents, _subscribed: boolean): void {}
  handleSyncPrompt(event: IpcMainEvent, _request: unknown): void {
    event.returnValue = null;
  }
  respondPrompt(_pageId: number, _promptId: unknown, _value: string | null): boolean {
    return false;
  }
}

export const guestPromptController = new GuestPromptController();

/** Gives the session's pages a `prompt`, once. */
export function configureSessionPromptPreload(_session: Session): void {}
