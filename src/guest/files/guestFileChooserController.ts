import type { WebContents } from 'electron';
import { within } from '../../util/within.ts';
import type { FileChooserPolicy } from '../channels/records.ts';
import type { GuestFallbackContext } from '../guestHosts.ts';
import { GuestParts } from '../guestParts.ts';
import { PAGE_ENABLE_TIMEOUT_MS } from '../pageDomain.ts';
import { GuestFileChoosers, type GuestFileChoosersOptions } from './guestFileChoosers.ts';
import { isGuestOnProtectedIdp } from './protectedSignIns.ts';
import { actionErr, idpBlockedErr, type UploadResult } from './uploadResults.ts';
import {
  attachStagedFilesByDomPath,
  type GuestFileChooserDecision,
  resolveGuestUploadFiles,
  type SetInputFilesRequest,
} from './uploads.ts';

/** How long a page's file chooser waits for the agent's files before it is answered with none. */
const DEFAULT_FILE_CHOOSER_TIMEOUT_MS = 10_000;

/**
 * Lets an agent answer the file choosers of guests, and keeps those of hidden tabs from opening the system's
 * picker.
 */
export class GuestFileChooserController {
  readonly #choosers: GuestParts<GuestFileChoosers>;
  readonly #options: GuestFileChoosersOptions;
  #lastChooser = 0;

  constructor(
    options: Partial<
      Pick<GuestFileChoosersOptions, 'chooserTimeoutMs' | 'pageEnableTimeoutMs'>
    > = {},
  ) {
    this.#options = {
      chooserTimeoutMs: DEFAULT_FILE_CHOOSER_TIMEOUT_MS,
      pageEnableTimeoutMs: PAGE_ENABLE_TIMEOUT_MS,
      ...options,
      nextChooserId: () => `fc_${++this.#lastChooser}`,
    };
    this.#choosers = new GuestParts((guest) => new GuestFileChoosers(guest, this.#options));
  }

  /** Registers a tab: while it isn't in front, its file choosers are suppressed. */
  registerGuest(guest: WebContents, context: () => GuestFallbackContext): void {
    this.#choosers.of(guest).context = context;
  }

  /** Call it when the tab's state or its debugger session has changed. */
  syncInterception(guest: WebContents): Promise<boolean> {
    return this.#choosers.of(guest).syncInterception();
  }

  isFileChooserAllowed(guestId: number): boolean {
    return this.#choosers.find(guestId)?.isAllowed ?? false;
  }

  /** Resolves with whether the guest follows the policy now. */
  setPolicy(guest: WebContents, owner: WebContents, policy: FileChooserPolicy): Promise<boolean> {
    const choosers = this.#choosers.of(guest);
    choosers.owner = owner;
    return choosers.setPolicy(policy);
  }

  /** Ends the guest's policy, as the Hub page that set it has gone. */
  endPolicy(guestId: number): void {
    void this.#choosers.find(guestId)?.setPolicy({ enabled: false, tabKey: undefined });
  }

  async handleFileChooser(
    guest: WebContents,
    decision: GuestFileChooserDecision,
  ): Promise<UploadResult> {
    const choosers = this.#choosers.find(guest);
    if (choosers) return this.#inTime(choosers.answer(decision));
    return isGuestOnProtectedIdp(guest)
      ? idpBlockedErr
      : actionErr('No open file chooser to handle (resolved or timed out)');
  }

  setInputFiles(guest: WebContents, request: SetInputFilesRequest): Promise<UploadResult> {
    return this.#inTime(attachStagedFilesByDomPath(guest, request));
  }

  resolveGuestUploadFiles = resolveGuestUploadFiles;

  /** Gives up on a page whose renderer process hangs. */
  async #inTime(work: Promise<UploadResult>): Promise<UploadResult> {
    const result = await within(this.#options.chooserTimeoutMs, work);
    return result ?? actionErr('The page does not respond');
  }
}

export const guestFileChooserController = new GuestFileChooserController();
