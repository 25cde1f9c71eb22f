/*
 * Checks who serves a web page's passkey request: Chromium, the Hub with its sheet for a phone, or
 * nobody. A local server provides the page, and a single Hub and tab serve all tests. A table of
 * requests is run for the four combinations of a platform authenticator and a phone within reach,
 * and `outcomeOf` tells each outcome from the sheet or from the error. The last test covers the
 * box in which the user picks an account. As the tab is shared, each test first replaces its
 * authenticators and loads a page.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, before, test } from 'node:test';
import { BrowserPage } from './browserPage.ts';
import { PhoneHub } from './phoneHub.ts';

const site = createServer((_request, response) => {
  response.setHeader('content-type', 'text/html');
  response.end('<title>A relying party</title>');
});
let phone: PhoneHub;
let page: BrowserPage;
let tab: number;
let window: number;
let origin: string;

before(async () => {
  // Port 0 lets the system choose a free port, which is known once the server listens.
  await once(site.listen(0, '127.0.0.1'), 'listening');
  phone = await PhoneHub.start('localhost');
  page = await BrowserPage.of(phone.hub);
  // Browsers treat `localhost` as a secure context, so WebAuthn works here without a certificate.
  origin = `http://localhost:${(site.address() as AddressInfo).port}`;
  tab = (await page.acquire('tab', `${origin}/`)).webContentsId;
  await page.show('tab', { x: 200, y: 60, width: 800, height: 600 });
  window = (await phone.hub.ask('windows'))[0]!.id;
  // The tab covers 200 to 1000 across and 60 to 660 down, so this point, which the clicks below
  // use too, lies inside it.
  await page.pointAtTab(window, 500, 300);
});
after(async () => {
  await phone.dispose();
  // Connections that the browser keeps alive would otherwise hold up the closing of the server.
  site.close().closeAllConnections();
});

/**
 * Asks for a passkey that doesn't exist, and tells who refused it by the error's message: the Hub, or Chromium
 * itself.
 */
const ASK = `window.ask = async (lists, options) => {
  const allowCredentials = lists.map((transports) => ({
    type: 'public-key', id: new Uint8Array(16), transports,
  }));
  const publicKey = { challenge: new Uint8Array(32), rpId: 'localhost', allowCredentials };
  const controller = new AbortController();
  window.abort = () => controller.abort();
  const refusal = 'The operation either timed out or was not allowed.';
  return navigator.credentials.get({ publicKey, signal: controller.signal, ...options }).catch((error) =>
    error.name === 'AbortError' ? 'aborted' : error.message === refusal ? 'refused' : 'native');
}`;

type Outcome = 'native' | 'phone' | 'refused';
/**
 * In a row of the table, this means that the outcome is the same with and without the
 * authenticator.
 */
const both = [false, true];

/** The transports of each allowed credential, the authenticators within reach, and who serves the request. */
const rows: [
  lists: (string[] | undefined)[],
  platform: boolean[],
  hybrid: boolean[],
  outcome: Outcome,
  options?: { mediation: 'conditional' } | { uiMode: 'immediate' },
][] = [
  [[], [false], both, 'refused', { mediation: 'conditional' }],
  [[], [true], both, 'native', { mediation: 'conditional' }],
  [[], both, [true], 'native', { uiMode: 'immediate' }],
  [[], [false], [true], 'phone'],
  [[], [true], both, 'native'],
  [[], [false], [false], 'native'],
  [[['hybrid'], ['hybrid']], both, [true], 'phone'],
  [[['hybrid'], ['hybrid']], both, [false], 'refused'],
  [[['internal'], ['hybrid']], [true], [true], 'native'],
  [[['internal'], ['hybrid']], [false], [true], 'phone'],
  [[['internal']], [false], both, 'refused'],
  [[['internal']], [true], both, 'native'],
  [[undefined], [true], both, 'native'],
  [[undefined], [false], [true], 'phone'],
  [[undefined], [false], [false], 'native'],
  [[['usb', 'hybrid']], both, [true], 'phone'],
  [[['usb', 'hybrid']], both, [false], 'native'],
  [[['usb']], both, both, 'native'],
];

for (const platform of both) {
  for (const hybrid of both) {
    // A missing authenticator leaves `false`, which the filter drops. With neither, the joined
    // text is empty and the name says `neither`.
    const reach = [platform && 'a platform authenticator', hybrid && 'a phone'].filter(Boolean);
    test(`a page that can reach ${reach.join(' and ') || 'neither'}`, async () => {
      const { hub } = phone;
      phone.hasScanner = hybrid;
      // The tab keeps its authenticators from test to test, so they are removed first. The USB one
      // is there in all four combinations.
      await hub.ask('removeAuthenticators', tab);
      await hub.ask('addAuthenticator', tab, 'usb');
      if (platform) await hub.ask('addAuthenticator', tab, 'internal');
      await page.call('navigate', 'tab', `${origin}/${platform}/${hybrid}`);
      await hub.evaluate(tab, `void (${ASK})`);

      const outcomeOf = async (lists: unknown, options?: object) => {
        // The page has lost the focus when a sheet was closed before.
        await hub.ask('click', window, 500, 300);
        // JSON turns an undefined entry into null, so `[undefined]` becomes `[null]` and is turned
        // back here. Transports that are left out and transports that are null aren't the same to
        // WebAuthn.
        const code = `ask(${JSON.stringify(lists).replaceAll('null', 'undefined')}, ${JSON.stringify(options)})`;
        // Not awaited, because a request that goes to the phone stays open until it is aborted
        // below.
        const answer = hub.evaluate<string>(tab, code);
        // Whichever comes first ends the wait: the sheet, or an answer without one. The sheet is
        // then looked up again to tell which it was.
        const opened = hub
          .until('an outcome', async () => (await phone.isSheetOpen()) || (await isSettled(answer)))
          .then(() => phone.isSheetOpen());
        if (!(await opened)) return answer;
        await hub.evaluate(tab, 'abort()');
        // The abort must reach the page as such, and the sheet must be gone before the next row
        // asks.
        assert.equal(await answer, 'aborted');
        await phone.sheetCloses();
        return 'phone';
      };
      for (const [lists, platforms, hybrids, outcome, options] of rows) {
        // With a phone but no platform authenticator, the row `[undefined], [false], [true]`
        // applies and `[undefined], [true], both` is skipped.
        if (!platforms.includes(platform) || !hybrids.includes(hybrid)) continue;
        assert.equal(await outcomeOf(lists, options), outcome, JSON.stringify(lists));
      }
    });
  }
}

test("the user chooses among several accounts, and isn't asked when there is only one", async () => {
  const { hub } = phone;
  await hub.ask('removeAuthenticators', tab);
  await hub.ask('addAuthenticator', tab, 'internal');
  await page.call('navigate', 'tab', `${origin}/accounts`);
  // The passkeys have to be resident, because `get` below names no credential and the
  // authenticator must find them by the site alone.
  const create = (name: string, displayName: string) => `navigator.credentials.create({ publicKey: {
    rp: { id: 'localhost', name: 'A' }, challenge: new Uint8Array(32),
    user: { id: new TextEncoder().encode('${name}'), name: '${name}', displayName: '${displayName}' },
    pubKeyCredParams: [{ type: 'public-key', alg: -7 }],
    authenticatorSelection: { residentKey: 'required' },
  } }).then(({ id }) => id)`;
  const get = `navigator.credentials.get({ publicKey: { challenge: new Uint8Array(32) } })
    .then(({ id }) => id, (error) => error.name)`;
  const choose = async (button: string) => {
    // Not awaited, since the request can't finish before the box is answered.
    const answer = hub.evaluate<string>(tab, get);
    const [box] = await hub.until('the box', async () => {
      const boxes = await hub.ask('boxes');
      return boxes.length > 0 ? boxes : undefined;
    });
    // Chromium lists the accounts in random order.
    box?.buttons.sort();
    // Sorting puts capitals before small letters, hence `Cancel` before `bob`. An account without
    // a display name is listed by its name alone.
    assert.deepEqual(box, {
      title: 'Choose a Passkey',
      message: 'Sign in to localhost',
      detail: 'Select a passkey account to continue:',
      buttons: ['Ann Lee (ann)', 'Cancel', 'bob'],
      window,
    });
    await hub.ask('answerBox', button);
    return answer;
  };
  const ann = await hub.evaluate<string>(tab, create('ann', 'Ann Lee'));
  // With one account the answer comes without a box; waiting for one here would never end.
  assert.equal(await hub.evaluate(tab, get), ann);
  const bob = await hub.evaluate<string>(tab, create('bob', ''));
  assert.equal(await choose('bob'), bob);
  assert.equal(await choose('Cancel'), 'NotAllowedError');
  // The navigation below destroys the document that asks, so this call may fail. What counts is
  // that the box goes with it.
  const left = hub.evaluate(tab, get).catch(() => {});
  await hub.until('the box', async () => (await hub.ask('boxes')).length > 0);
  await page.call('navigate', 'tab', `${origin}/elsewhere`);
  await left;
  assert.deepEqual(await hub.ask('boxes'), []);

  const hidden = hub.evaluate(tab, get);
  await hub.until('the box', async () => (await hub.ask('boxes')).length > 0);
  await page.call('hide', 'tab');
  assert.equal(await hidden, 'NotAllowedError');
  assert.deepEqual(await hub.ask('boxes'), []);
  assert.equal(await hub.evaluate(tab, get), 'NotAllowedError', 'a hidden page opens no box');
});

async function isSettled(promise: Promise<unknown>): Promise<boolean> {
  // `race` prefers the first entry that is already settled, so the fresh object wins only while
  // the promise is pending. A rejected promise makes this function reject too.
  const pending = {};
  return (await Promise.race([promise, pending])) !== pending;
}
