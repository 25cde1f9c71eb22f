import type { WebContents } from 'electron';
import type { FileChooserPolicy } from '../../windows/guestChannels/records.ts';
import type { GuestFallbackContext } from '../hostContext.ts';

/** Lets the agent choose files where a page asks for them, and keeps pickers of hidden tabs closed. */
export class GuestFileChooserController {
  registerGuest(
    _guest: WebContents,
    _owner: WebContents,
    _context: () => GuestFallbackContext,
  ): void {}
  async syncInterception(_guest: WebContents): Promise<boolean> {
    return false;
  }
  isFileChooserAllowed(_guestId: number): boolean {
    return false;
  }

  async setPolicy(
    _guest: WebContents,
    _owner: WebContents,
    _policy: FileChooserPolicy,
  ): Promise<boolean> {
    return false;
  }
  async handleFileChooser(_guest: WebContents, _decision: object): Promise<unknown> {
    return undefined;
  }
  async setInputFiles(_guest: WebContents, _request: object): Promise<unknown> {
    return undefined;
  }
  resolveGuestUploadFiles(_request: object | undefined): unknown {
    return undefined;
  }
}

export const guestFileChooserController = new GuestFileChooserController();
