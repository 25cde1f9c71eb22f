import type { WebContents } from 'electron';
import { notifyGuestAgentControlArmed } from '../agentControl.ts';
import type { DialogDecision, DialogPolicy } from '../channels/records.ts';
import type { GuestFallbackContext } from '../guestHosts.ts';
import { GuestParts } from '../guestParts.ts';
import { PAGE_ENABLE_TIMEOUT_MS } from '../pageDomain.ts';
import { GuestDialogs, type GuestDialogsOptions } from './guestDialogs.ts';

/** How long a dialog waits for the Hub page's answer before it is dismissed. */
const DEFAULT_MANUAL_DIALOG_TIMEOUT_MS = 10_000;

/**
 * Answers `alert`, `confirm`, `prompt` and `beforeunload` of pages that an agent drives, by its policy or
 * through the Hub page.
 */
export class GuestDialogController {
  readonly #dialogs: GuestParts<GuestDialogs>;
  #lastDialog = 0;

  constructor(
    options: Partial<Pick<GuestDialogsOptions, 'manualTimeoutMs' | 'pageEnableTimeoutMs'>> = {},
  ) {
    const allOptions: GuestDialogsOptions = {
      manualTimeoutMs: DEFAULT_MANUAL_DIALOG_TIMEOUT_MS,
      pageEnableTimeoutMs: PAGE_ENABLE_TIMEOUT_MS,
      ...options,
      nextDialogId: () => `dlg_${++this.#lastDialog}`,
    };
    this.#dialogs = new GuestParts((guest) => new GuestDialogs(guest, allOptions));
  }

  /** Registers a tab: while an agent's step runs in it, its dialogs are answered too. */
  registerGuest(guest: WebContents, context: () => GuestFallbackContext): void {
    const dialogs = this.#dialogs.of(guest);
    dialogs.context = context;
    if (dialogs.isArmed) notifyGuestAgentControlArmed(guest.id);
  }

  /** Resolves with whether the guest follows the policy now. */
  setPolicy(guest: WebContents, owner: WebContents, policy: DialogPolicy): Promise<boolean> {
    const dialogs = this.#dialogs.of(guest);
    dialogs.owner = owner;
    return dialogs.setPolicy(policy);
  }

  /** Ends the guest's policy, as the Hub page that set it has gone. */
  endPolicy(guestId: number): void {
    void this.#dialogs.find(guestId)?.endPolicy();
  }

  /** To be called when the agent's step in a tab has begun or ended. */
  async syncFallbackContext(guest: WebContents): Promise<boolean> {
    if (guest.isDestroyed()) return false;
    return this.#dialogs.find(guest)?.syncContext() ?? false;
  }

  async handleDialog(guest: WebContents, decision: DialogDecision): Promise<boolean> {
    return this.#dialogs.find(guest)?.answer(decision) ?? false;
  }

  /** Called before a guest is closed, since an open dialog would keep it from closing. */
  disposeGuest(guest: WebContents): void {
    if (guest.isDestroyed()) return;
    this.#dialogs.find(guest)?.dispose();
    const { debugger: connection } = guest;
    if (!connection.isAttached()) return;
    connection.sendCommand('Page.handleJavaScriptDialog', { accept: false }).catch(() => {});
  }

  isAgentDialogArmed(guestId: number): boolean {
    return this.#dialogs.find(guestId)?.isArmed ?? false;
  }
}

export const guestDialogController = new GuestDialogController();
