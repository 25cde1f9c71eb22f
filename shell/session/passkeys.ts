/*
 * Gives pages virtual authenticators and settles which of their passkeys answers a request.
 * `addAuthenticator` records the ids under the page, `choosePasskey` asks Chromium for the
 * credentials behind them, and `removeAuthenticators` clears both sides.
 */
import type { EventEmitter } from 'node:events';
import { oneTime } from '../electronObject.ts';
import type { WebFrameMain } from '../page/frames.ts';
import type { Page } from '../page/page.ts';

/** The page and frame that request a passkey. */
interface Asker {
  session: EventEmitter;
  page: Page;
  frame: WebFrameMain;
}

const authenticators = new WeakMap<Page, string[]>();

/** Adds a virtual authenticator of Chromium to a page. Its user always agrees. */
export async function addAuthenticator(page: Page, transport: 'usb' | 'internal'): Promise<void> {
  // Has to come first, as Chromium adds authenticators only while this domain is enabled.
  await page.send('WebAuthn.enable', {});
  const { authenticatorId } = await page.send('WebAuthn.addVirtualAuthenticator', {
    options: {
      protocol: 'ctap2',
      transport,
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
    },
  });
  authenticators.set(page, [...(authenticators.get(page) ?? []), authenticatorId]);
}

export async function removeAuthenticators(page: Page): Promise<void> {
  authenticators.delete(page);
  await page.send('WebAuthn.disable');
}

/** Lets the application choose among several passkeys. Null rejects the page's request. */
export async function choosePasskey(
  { session, page, frame }: Asker,
  relyingPartyId: string,
): Promise<{ id?: string } | null> {
  const held = (authenticators.get(page) ?? []).map((authenticatorId) =>
    page.send('WebAuthn.getCredentials', { authenticatorId }),
  );
  const passkeys = (await Promise.all(held))
    .flatMap(({ credentials }) => credentials)
    .filter(({ rpId, isResidentCredential }) => isResidentCredential && rpId === relyingPartyId);
  // With no choice to make, the application isn't asked, and the empty object names no passkey.
  if (passkeys.length < 2) return {};
  // Keeps the order of `passkeys`, so an index found here also fits there.
  const accounts = passkeys.map(({ credentialId, userHandle, userName, userDisplayName }) => ({
    credentialId: toUrl(credentialId),
    userHandle: userHandle && toUrl(userHandle),
    name: userName,
    displayName: userDisplayName,
  }));
  return new Promise((resolve) => {
    const answer = oneTime((id?: string | null) => {
      // An unknown or omitted id gives -1 and thus null. Otherwise the id is returned in
      // Chromium's own spelling, not in the one given to the application.
      const index = accounts.findIndex(({ credentialId }) => credentialId === id);
      resolve(index < 0 ? null : { id: passkeys[index]?.credentialId });
    });
    const details = { relyingPartyId, accounts, frame };
    // `emit` returns false without a listener, and then the request is rejected at once.
    if (!session.emit('select-webauthn-account', {}, details, answer)) answer();
  });
}

/**
 * Changes the alphabet and drops the padding: `+/8=` becomes `-_8`.
 */
const toUrl = (base64: string) => Buffer.from(base64, 'base64').toString('base64url');
