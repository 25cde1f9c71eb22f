import type { WebContents } from 'electron';
import type { DialogDecision, DialogPolicy } from '../../windows/guestChannels/records.ts';
import type { GuestFallbackContext } from '../hostContext.ts';

/** Answers the dialogs of pages that the agent drives. */
export class GuestDialogController {
  registerGuest(
    _guest: WebContents,
    _owner: WebContents,
    _context?: () => GuestFallbackContext,
  ): void {}
  async syncFallbackContext(_guest: WebContents): Promise<boolean> {
    return false;
  }
  disposeGuest(_guest: WebContents): void {}
  isAgentDialogArmed(_guestId: number): boolean {
    return false;
  }

  async setPolicy(
    _guest: WebContents,
    _owner: WebContents,
    _policy: DialogPolicy,
  ): Promise<boolean> {
    return false;
  }
  async handleDialog(_guest: WebContents, _decision: DialogDecision): Promise<boolean> {
    return false;
  }
}

export const guestDialogController = new GuestDialogController();
