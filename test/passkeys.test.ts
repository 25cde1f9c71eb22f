import assert from 'node:assert/strict';
import { hash, randomBytes, verify } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { BrowserPage } from './browserPage.ts';
import { makeCertificate } from './certificates.ts';
import { PhoneHub } from './phoneHub.ts';

const RP_ID = 'relying.test';
const certificate = makeCertificate({ names: [`login.${RP_ID}`, 'localhost'] });
const site = createServer(certificate, (_request, response) => {
  response.setHeader('content-type', 'text/html');
  response.end('<title>A relying party</title>');
});
let phone: PhoneHub;
let page: BrowserPage;
let tab: number;
let origin: string;

before(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  origin = `https://login.${RP_ID}:${(site.address() as AddressInfo).port}`;
  phone = await PhoneHub.start(RP_ID);
  await phone.hub.ask('trust', certificate.cert);
  page = await BrowserPage.of(phone.hub);
  tab = (await page.acquire('tab', `${origin}/`)).webContentsId;
  await page.show('tab', { x: 200, y: 60, width: 800, height: 600 });
  const [window] = await phone.hub.ask('windows');
  await page.pointAtTab(window!.id, 500, 300);
  await phone.hub.ask('click', window!.id, 500, 300);
});
after(async () => {
  await phone.end();
  site.close().closeAllConnections();
});

interface SignedIn {
  id: string;
  response: Record<'clientDataJSON' | 'authenticatorData' | 'signature' | 'userHandle', string>;
}

/** The code of a request, as a relying party's page makes it. */
const requestFor = (challenge: Buffer, publicKey = '') =>
  `navigator.credentials.get({ publicKey: {
    challenge: Uint8Array.fromBase64('${challenge.toString('base64')}'), rpId: '${RP_ID}', ${publicKey}
  } })`;

/** What the standard lets a relying party check of an answer. */
function checkSignature({ response }: SignedIn, challenge: Buffer): void {
  const [clientData, authenticatorData, signature] = [
    response.clientDataJSON,
    response.authenticatorData,
    response.signature,
  ].map((text) => Buffer.from(text, 'base64url')) as [Buffer, Buffer, Buffer];
  assert.deepEqual(JSON.parse(clientData.toString()), {
    ...{ type: 'webauthn.get', challenge: challenge.toString('base64url') },
    ...{ origin, crossOrigin: false },
  });
  assert.deepEqual(authenticatorData.subarray(0, 32), hash('sha256', RP_ID, 'buffer'));
  const userIsPresentAndVerified = 0b101;
  assert.equal(authenticatorData[32]! & userIsPresentAndVerified, userIsPresentAndVerified);
  const signed = Buffer.concat([authenticatorData, hash('sha256', clientData, 'buffer')]);
  assert.ok(verify('sha256', signed, phone.phone.publicKey, signature));
}

test('the phone signs a page in, as its relying party can check', async () => {
  const challenge = randomBytes(32);
  const signingIn = phone.hub.evaluate<{ credential: SignedIn; isReal: boolean }>(
    tab,
    `${requestFor(challenge)}.then((credential) => ({
      credential: credential.toJSON(),
      isReal: credential instanceof PublicKeyCredential &&
        credential.response instanceof AuthenticatorAssertionResponse &&
        credential.rawId instanceof ArrayBuffer,
    }))`,
  );
  const [{ credential, isReal }] = await Promise.all([signingIn, phone.scan()]);
  checkSignature(credential, challenge);
  assert.ok(isReal);
  assert.equal(credential.id, phone.phone.credentialId.toString('base64url'));
  assert.equal(credential.response.userHandle, phone.phone.userHandle.toString('base64url'));
  assert.equal(await phone.isSheetOpen(), false);
});
