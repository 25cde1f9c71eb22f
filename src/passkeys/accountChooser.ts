import {
  type BaseWindow,
  BrowserWindow,
  dialog,
  type MessageBoxOptions,
  type SelectWebauthnAccountDetails,
  type WebAuthnAccount,
  type WebFrameMain,
} from 'electron';
import { ownerOfFrame } from '../guest/devices/deviceLists.ts';
import { onDocumentGone } from '../guest/documentEnd.ts';
import { GuestParts } from '../guest/guestParts.ts';
import { isUserInControl } from '../guest/userInControl.ts';
import { HEADLESS } from '../util/runMode.ts';
import { interruptionLimitPerPage } from '../windows/interruptions.ts';
import {
  getFocusedHubWindow,
  getHubWindows,
  resolveHubWindowFromWebContents,
} from '../windows/registry.ts';

/**
 * Limits the account boxes of each page: it needs no click to ask, nor to ask again after the user has closed
 * one.
 */
const mayAsk = interruptionLimitPerPage();

/** The open account boxes of each guest. Several of its frames may ask at the same time. */
const openBoxes = new GuestParts(() => new Set<AbortController>());

export function closeAccountBoxes(guestId: number): void {
  for (const box of openBoxes.find(guestId) ?? []) box.abort();
}

export interface AccountChooserOptions {
  isHeadless: boolean;
  getParentWindow(): BaseWindow | undefined;
  /** Resolves with the index of the pressed button. */
  showMessageBox(window: BaseWindow, options: MessageBoxOptions): Promise<number>;
}

export const CHOOSER_DEFAULTS: AccountChooserOptions = {
  isHeadless: HEADLESS,
  getParentWindow: () => getFocusedHubWindow() ?? getHubWindows()[0],
  showMessageBox: async (window, options) =>
    (await dialog.showMessageBox(window, options)).response,
};

/**
 * Lets the user choose among several passkeys for a site. Resolves with the credential's id, or with undefined
 * if they choose none.
 */
export async function chooseAccount(
  { accounts, relyingPartyId, frame }: SelectWebauthnAccountDetails,
  { isHeadless, getParentWindow, showMessageBox }: AccountChooserOptions,
): Promise<string | undefined> {
  if (accounts.length < 2 || isHeadless) return accounts[0]?.credentialId;
  const window = resolveWindowFromWebAuthnFrame(frame) ?? getParentWindow();
  if (!window || window.isDestroyed()) return undefined;
  const page = ownerOfFrame(frame);
  if (page && !(isUserInControl(page) && mayAsk(page))) return undefined;
  const box = new AbortController();
  const boxes = page && openBoxes.of(page).add(box);
  const unwatch = page && onDocumentGone(page, () => box.abort());
  try {
    const response = await showMessageBox(window, {
      type: 'question',
      title: 'Choose a Passkey',
      message: `Sign in to ${relyingPartyId || 'this site'}`,
      detail: 'Select a passkey account to continue:',
      buttons: [...accounts.map(formatWebAuthnAccountLabel), 'Cancel'],
      defaultId: 0,
      cancelId: accounts.length,
      signal: box.signal,
    });
    return accounts[response]?.credentialId;
  } finally {
    unwatch?.();
    boxes?.delete(box);
  }
}

export function formatWebAuthnAccountLabel(
  { name = '', displayName = '' }: Pick<WebAuthnAccount, 'name' | 'displayName'>,
  index: number,
): string {
  const [user, person] = [name.trim(), displayName.trim()];
  if (user && person && user !== person) return `${person} (${user})`;
  return user || person || `Account ${index + 1}`;
}

function resolveWindowFromWebAuthnFrame(frame: WebFrameMain | null): BaseWindow | undefined {
  const page = ownerOfFrame(frame);
  if (!page) return undefined;
  return (
    resolveHubWindowFromWebContents(page) ??
    BrowserWindow.fromWebContents(page.hostWebContents ?? page) ??
    undefined
  );
}
