/*
 * Tests signing in with a phone's passkey, from the web page's call to the verified signature, and
 * what the page can learn on the way. An HTTPS server plays the relying party, and one Hub, one
 * tab and one simulated phone serve all tests. Where the phone or the user has a part, a test
 * starts the request without awaiting it, acts on the sheet or the phone, and then reads the
 * answer. An open sheet blocks further requests and takes the focus, so the tests wait for it to
 * close and click the tab before they ask again.
 */
import assert from 'node:assert/strict';
import { hash, randomBytes, verify } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { BrowserPage } from './browserPage.ts';
import { makeCertificate } from './certificates.ts';
import { SPY_SCRIPT } from './curiousPage.ts';
import { PhoneHub } from './phoneHub.ts';

const RP_ID = 'relying.test';
/**
 * The pages live on a subdomain of `RP_ID`, which WebAuthn permits: a page may name a parent
 * domain of its own host.
 */
const certificate = makeCertificate({ names: [`login.${RP_ID}`, 'localhost'] });
/** Scripts that the pages run first, by path. */
const SCRIPTS: Record<string, string> = {
  '/anew': `document.open(); window.heard = [];
    addEventListener('message', ({ data }) => heard.push(data), true);
    document.write('<title>Written anew</title>'); document.close()`,
};
const site = createServer(certificate, ({ url = '' }, response) => {
  response.setHeader('content-type', 'text/html');
  // This policy forbids inline scripts and puts the page in a sandbox. The replaced functions have
  // to work under it as well.
  if (url === '/strict') {
    response.setHeader(
      'content-security-policy',
      "default-src 'none'; sandbox allow-scripts allow-same-origin",
    );
  }
  response.end(`<title>A relying party</title><script>${SCRIPTS[url] ?? ''}</script>`);
});
let phone: PhoneHub;
let page: BrowserPage;
let tab: number;
let window: number;
let origin: string;

before(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  origin = `https://login.${RP_ID}:${(site.address() as AddressInfo).port}`;
  phone = await PhoneHub.start(RP_ID);
  // Must come before the tab loads the page, as Chromium would refuse the connection otherwise.
  await phone.hub.ask('trust', certificate.cert);
  page = await BrowserPage.of(phone.hub);
  tab = (await page.acquire('tab', `${origin}/`)).webContentsId;
  await page.show('tab', { x: 200, y: 60, width: 800, height: 600 });
  window = (await phone.hub.ask('windows'))[0]!.id;
  await page.pointAtTab(window, 500, 300);
  // Gives the page the focus, which it needs to ask for a passkey.
  await phone.hub.ask('click', window, 500, 300);
});
after(async () => {
  await phone.dispose();
  site.close().closeAllConnections();
});

/**
 * The parts of a credential's `toJSON()` that the tests read. The binary values are base64url
 * text.
 */
interface SignedIn {
  id: string;
  response: Record<'clientDataJSON' | 'authenticatorData' | 'signature' | 'userHandle', string>;
}

/** The code with which a relying party's page asks for a passkey. */
const requestFor = (challenge: Buffer, publicKey = '') =>
  `navigator.credentials.get({ publicKey: {
    challenge: Uint8Array.fromBase64('${challenge.toString('base64')}'), rpId: '${RP_ID}', ${publicKey}
  } })`;

/** Checks an answer as a relying party does. */
function checkSignature({ response }: SignedIn, challenge: Buffer): void {
  const [clientData, authenticatorData, signature] = [
    response.clientDataJSON,
    response.authenticatorData,
    response.signature,
  ].map((text) => Buffer.from(text, 'base64url')) as [Buffer, Buffer, Buffer];
  // The challenge ties the answer to this one request, and the origin to the page that asked. An
  // answer that was recorded earlier would fail here.
  assert.deepEqual(JSON.parse(clientData.toString()), {
    type: 'webauthn.get',
    challenge: challenge.toString('base64url'),
    origin,
    crossOrigin: false,
  });
  // Authenticator data starts with the 32-byte SHA-256 hash of the relying party's ID, and the
  // byte after it holds the flags.
  assert.deepEqual(authenticatorData.subarray(0, 32), hash('sha256', RP_ID, 'buffer'));
  // Bit 0 says that the user was present and bit 2 that the user was verified. Flags of 0b00101
  // pass, while 0b00001 gives 1 instead of 5 and fails.
  const userIsPresentAndVerified = 0b101;
  assert.equal(authenticatorData[32]! & userIsPresentAndVerified, userIsPresentAndVerified);
  // The signature covers the authenticator data followed by the hash of the client data, in this
  // order. `verify` hashes the joined bytes itself.
  const signed = Buffer.concat([authenticatorData, hash('sha256', clientData, 'buffer')]);
  assert.ok(verify('sha256', signed, phone.phone.publicKey, signature));
}

test('the phone signs a page in, and its relying party can verify the answer', async () => {
  const challenge = randomBytes(32);
  // The page's promise settles after the phone has scanned, so both are awaited together. `toJSON`
  // is called before `Reflect.set` replaces it, which checks that a page's library can put its own
  // method on the credential.
  const signingIn = phone.hub.evaluate<{ credential: SignedIn; isReal: boolean }>(
    tab,
    `${requestFor(challenge)}.then((credential) => ({
      credential: credential.toJSON(),
      isReal: credential instanceof PublicKeyCredential &&
        credential.response instanceof AuthenticatorAssertionResponse &&
        credential.rawId instanceof ArrayBuffer &&
        Reflect.set(credential, 'toJSON', () => 'a library’s own'),
    }))`,
  );
  const [{ credential, isReal }] = await Promise.all([signingIn, phone.scan()]);
  checkSignature(credential, challenge);
  assert.ok(isReal);
  assert.equal(credential.id, phone.phone.credentialId.toString('base64url'));
  assert.equal(credential.response.userHandle, phone.phone.userHandle.toString('base64url'));
  await phone.sheetCloses();
});

/** Asks for a passkey while the phone doesn't answer, and gives the name of the error. */
const ask = (options = '') =>
  `navigator.credentials.get({ publicKey: { challenge: new Uint8Array(32), rpId: '${RP_ID}' }, ${options} })
    .then(() => 'signed in', (error) => error.name)`;

test('a cancelled sign-in closes its sheet and ends its scanner', async () => {
  const { hub } = phone;
  // Each entry ends a sign-in in another way. The outcome is undefined where the page moves on,
  // because its document, and the call with it, is gone before an answer can come.
  const endings: [name: string, outcome: string | undefined, act: () => Promise<unknown>][] = [
    ['the page aborts', 'AbortError', () => hub.evaluate(tab, 'controller.abort()')],
    [
      'the user cancels',
      'NotAllowedError',
      async () => {
        // The click closes the sheet in which this code runs, so the call itself may fail.
        const code = 'document.querySelector("button").click()';
        await hub.evaluate(await phone.sheet(), code).catch(() => {});
      },
    ],
    ['the tab is hidden', 'NotAllowedError', () => page.call('hide', 'tab')],
    ['an agent takes over', 'NotAllowedError', () => page.call('setAgentControlling', 'tab', true)],
    ['the page moves on', undefined, () => page.call('navigate', 'tab', `${origin}/next`)],
  ];
  for (const [name, outcome, act] of endings) {
    // Undoes what the round before may have left: an agent in control, a hidden tab or a lost
    // focus.
    await page.call('setAgentControlling', 'tab', false);
    await page.show('tab', { x: 200, y: 60, width: 800, height: 600 });
    await hub.ask('click', window, 500, 300);
    // The controller is a global of the page so that the first ending can abort it from a separate
    // call.
    const code = `window.controller = new AbortController(); ${ask('signal: controller.signal')}`;
    const answer = hub.evaluate(tab, code).catch(() => undefined);
    await phone.sheet();
    // A new fragment keeps the document, so it must not end the sign-in, unlike the navigation in
    // the last ending.
    await hub.evaluate(tab, 'void (location.hash = "a fragment")');
    // A second request is refused while the sheet is open, and must leave the first one alone.
    assert.equal(await hub.evaluate(tab, ask()), 'NotAllowedError');
    assert.ok(await phone.isSheetOpen(), name);
    // The scanner may still be starting when the sheet shows.
    await hub.until('the scanner', () => phone.isScanning());
    await act();
    assert.equal(await answer, outcome, name);
    await phone.sheetCloses();
    // Without this wait, the next round might take the old scanner for its own.
    await hub.until('the end of the scanner', () => !phone.isScanning());
  }
});

test('a page gets details about its own mistakes only', async () => {
  const { hub } = phone;
  await page.call('navigate', 'tab', `${origin}/`);
  // The last sheet has taken the focus, without which a page may ask for five seconds after a click only.
  await hub.ask('click', window, 500, 300);
  const invalid = `[SecurityError] Invalid WebAuthn rpId "other.test" for origin "${origin}"`;
  const length = '[TypeError] WebAuthn challenge length (15 bytes) must be in 16..65536';
  // The third value goes beside `publicKey`, where `signal` belongs. The getter that throws 1
  // shows that the page gets its own exception back unchanged.
  const requests: [publicKey: string, error: string, options?: string][] = [
    ['challenge: [1, 2, 3]', 'TypeError: Expected BufferSource'],
    ['challenge: new Uint8Array(15)', `TypeError: ${length}`],
    ['challenge: new Uint8Array(2 ** 21)', 'TypeError: The request is too long.'],
    ["challenge: new Uint8Array(32), rpId: 'other.test'", `SecurityError: ${invalid}`],
    ['', 'AbortError: The operation was aborted.', 'signal: AbortSignal.abort()'],
    ['get challenge() { throw 1; }', '1'],
  ];
  for (const [publicKey, error, options = ''] of requests) {
    // `catch(String)` gives the error's name and message, such as `TypeError: Expected
    // BufferSource`, so both are compared.
    const code = `navigator.credentials.get({ publicKey: { ${publicKey} }, ${options} }).catch(String)`;
    assert.equal(await hub.evaluate(tab, code), error);
  }
  assert.equal(await phone.isSheetOpen(), false);
});

const hasHybrid = 'PublicKeyCredential.getClientCapabilities().then((all) => all.hybridTransport)';

test('a page that asks for passkeys without end fills no log', async () => {
  const { hub } = phone;
  // The tab is acquired but never shown, so its requests are refused without a sheet.
  const { webContentsId: hidden } = await page.acquire('hidden', `${origin}/`);
  const ask = requestFor(randomBytes(32));
  // Collects the distinct names of 300 errors. A single name means that all the requests ended
  // alike.
  const name = await hub.evaluate(
    hidden,
    `Promise.all(Array.from({ length: 300 }, () => ${ask}.catch((error) => error.name)))
      .then((names) => [...new Set(names)].join())`,
  );
  assert.equal(name, 'NotAllowedError');
  // Splitting gives one part more than there are matches: three parts mean two refusals. The log
  // may hold fewer than 50 for the 300 requests.
  const refusals = hub.output.split("handler for 'webauthn:").length - 1;
  assert.ok(refusals < 50, `${refusals} refusals in the log`);
});

test("a page can't tell that its WebAuthn functions are replaced", async () => {
  const { hub } = phone;
  // The functions must be in place on a plain page, under a strict policy, and in a document that
  // the page has written anew.
  for (const path of ['/', '/strict', '/anew']) {
    await page.call('navigate', 'tab', `${origin}${path}`);
    assert.equal(await hub.evaluate(tab, hasHybrid), true, path);
  }
  // The tab is still at `/anew`, whose script records messages from its start. Setting up the
  // functions must not send any that the page could hear.
  assert.deepEqual(await hub.evaluate(tab, 'heard'), []);

  await page.call('navigate', 'tab', `${origin}/`);
  // A fresh frame's window serves as the model. Names and their order, property flags, function
  // names, lengths and own keys must match. The name `0` is left out because adding the frame
  // gives the outer window that property.
  const [ours, untouched] = await hub.evaluate<[object, object]>(
    tab,
    `[window, document.head.appendChild(document.createElement('iframe')).contentWindow].map((world) => {
      const { CredentialsContainer, PublicKeyCredential } = world;
      const owners = [world, world.navigator, CredentialsContainer.prototype, PublicKeyCredential,
        PublicKeyCredential.prototype, world.document];
      const described = [[CredentialsContainer.prototype, 'get'],
        [PublicKeyCredential, 'isConditionalMediationAvailable'], [PublicKeyCredential, 'getClientCapabilities']];
      return {
        names: owners.map((owner) => Reflect.ownKeys(owner).map(String).filter((name) => name !== '0')),
        functions: described.map(([owner, key]) => {
          const { value, ...flags } = Object.getOwnPropertyDescriptor(owner, key);
          return [flags, value.name, value.length, Reflect.ownKeys(value).length, 'prototype' in value];
        }),
      };
    })`,
  );
  assert.deepEqual(ours, untouched);
  // Printing a function is another way to detect a replacement, so the text must be that of a
  // native one, in a frame too.
  const inFrame = 'String(frames[0].PublicKeyCredential.getClientCapabilities)';
  const native = 'function getClientCapabilities() { [native code] }';
  assert.equal(await hub.evaluate(tab, inFrame), native);
});

test('a page that observes all its globals learns nothing of the application', async () => {
  const { hub } = phone;
  await page.call('navigate', 'tab', `${origin}/`);
  // The page may also delete the classes of the answer before it comes.
  await hub.evaluate(tab, `${SPY_SCRIPT}; void delete window.PublicKeyCredential`);
  // Naming the phone's credential with the `hybrid` transport sends the request to the phone.
  const id = `Uint8Array.fromBase64('${phone.phone.credentialId.toString('base64')}')`;
  const code = `${requestFor(randomBytes(32), `allowCredentials: [{ id: ${id}, transports: ['hybrid'] }]`)}
    .then(() => 'signed in', String)`;
  // The keys tell the phone how to behave during the scan, and the values are what the page may
  // see. A phone that shuts down must look like an ordinary refusal.
  const outcomes = {
    willing: 'signed in',
    shutsDown: 'NotAllowedError: The operation either timed out or was not allowed.',
  };
  for (const [behaviour, outcome] of Object.entries(outcomes)) {
    await hub.ask('click', window, 500, 300);
    const answer = hub.evaluate(tab, code);
    await phone.scan(behaviour as keyof typeof outcomes);
    assert.equal(await answer, outcome);
    await phone.sheetCloses();
    const told = await hub.evaluate<string[]>(tab, 'told()');
    // If the page had recorded nothing, the search below would find nothing either and prove
    // nothing.
    assert.ok(told.length > 10);
    // Words from inside the application. One of them in the page's records would show that its
    // globals had been used on the way.
    const secrets = /cable|vmr|assertion|base64url|tunnel|shut/i;
    assert.deepEqual(
      told.filter((text) => secrets.test(text)),
      [],
    );
  }
});
