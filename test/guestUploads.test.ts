/*
 * Checks how a page's file input gets its files: from the user's native picker, or from an agent
 * once a file chooser policy is set. With a policy, a click on the input sends an event to the Hub
 * page, which stores it in `heard`; `openChooser` takes it from there and `decide` answers it. The
 * page records its `change` events, so tests can compare names, types and contents. The first test
 * needs the tab without a policy, and the second sets one that stays, so their order matters.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import type { GuestFileChooserOpenedEvent } from '../src/guest/files/guestFileChoosers.ts';
import { BrowserPage } from './browserPage.ts';
import { Hub } from './hub.ts';

/** A page that is filled by its file input. */
const site = createServer((_request, response) => {
  response.setHeader('content-type', 'text/html');
  // The input fills the view, so a click anywhere in the tab hits it. An entry is added to
  // `changes` once all files of that selection have been read.
  response.end(`<style>* { margin: 0 } input { display: block; height: 100vh; width: 100vw }</style>
    <input type="file" multiple><script>
      const input = document.querySelector('input');
      const changes = [];
      input.addEventListener('change', async () => {
        changes.push(await Promise.all([...input.files].map(async (file) =>
          [file.name, file.type, await file.text()])));
      });
    </script>`);
});
/**
 * The id is also the folder name below `brain` in `uploads`, which is where staged files are
 * looked up.
 */
const conversation = { expectedConversationId: 'one' };
let hub: Hub;
let page: BrowserPage;
let tab: number;
let window: number;
let uploads: string;
let origin: string;

before(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  origin = `http://a.test:${(site.address() as AddressInfo).port}`;
  hub = await Hub.start();
  uploads = join(hub.userData, '.ostrel/quorvane-dev/brain/one/browser_sandbox/uploads');
  mkdirSync(uploads, { recursive: true });
  writeFileSync(join(uploads, 'a.txt'), 'staged');
  page = await BrowserPage.of(hub);
  await hub.evaluate(
    page.id,
    `void (window.heard = [],
      electronNative.onWebviewFileChooserOpened((event) => heard.push(event)))`,
  );
  tab = (await page.acquire('tab', `${origin}/`)).webContentsId;
  await page.call('show', 'tab', { x: 0, y: 0, width: 400, height: 300 });
  await page.painted(tab);
  window = (await hub.ask('windows'))[0]?.id ?? 0;
});
after(async () => {
  await hub.quit();
  site.close().closeAllConnections();
});
beforeEach(() => hub.evaluate(page.id, 'void heard.splice(0)'));

/**
 * `decision` is spread last, so a test could replace the conversation as well.
 */
const decide = (chooserId: string, decision: object) =>
  page.native('handleWebviewFileChooser', tab, { chooserId, ...conversation, ...decision });

/** Sets a policy until the page follows it, for which a busy page may need longer than one call waits. */
const follows = (guest: number, policy: object) =>
  hub.until('the policy', () => page.native('setWebviewFileChooserPolicy', guest, policy));

/** Clicks the input, and gives the chooser that the Hub page is told of. */
async function openChooser(): Promise<GuestFileChooserOpenedEvent> {
  // This is the middle of the tab, which is 400 by 300 in size.
  await hub.ask('click', window, 200, 150);
  // `shift` gives `undefined` while the list is empty, so `until` asks again. It also removes the
  // event, so the next call gets the next chooser.
  return hub.until('the chooser', () =>
    hub.evaluate<GuestFileChooserOpenedEvent>(page.id, 'heard.shift()'),
  );
}
const changes = (count: number) =>
  hub.until(`${count} changes`, async () => {
    const all = await hub.evaluate<unknown[]>(tab, 'changes');
    return all.length >= count ? all : undefined;
  });

test('the user chooses files in the native picker', async () => {
  await hub.ask('click', window, 200, 150);
  const path = join(hub.userData, 'own.txt');
  writeFileSync(path, 'own');
  // Asked repeatedly, as the picker may not be open yet right after the click.
  await hub.until('the picker', () => hub.ask('chooseFiles', [path]));
  assert.deepEqual(await changes(1), [[['own.txt', 'text/plain', 'own']]]);
  // The page stays loaded for the next test, whose counts begin at 1 again.
  await hub.evaluate(tab, 'void changes.splice(0)');
});

test('a click on a file input asks the agent, which answers with staged or made-up files', async () => {
  const policy = { enabled: true, tabKey: 'tab' };
  await follows(tab, policy);
  // `domPath` is kept for the end of the test, where it names the input without a chooser.
  const { chooserId, domPath, ...chooser } = await openChooser();
  assert.deepEqual(chooser, {
    webContentsId: tab,
    tabKey: 'tab',
    multiple: true,
    url: `${origin}/`,
    frameOrigin: origin,
    frameUrl: `${origin}/`,
  });
  // After a refused decision the chooser is still open.
  const refused = await decide(chooserId, { files: ['/etc/passwd'] });
  assert.match((refused as { error: string }).error, /sandbox-blocked/);
  assert.deepEqual(await decide(chooserId, { files: ['a.txt'] }), { ok: true });
  assert.deepEqual(await changes(1), [[['a.txt', 'text/plain', 'staged']]]);

  const { chooserId: second } = await openChooser();
  const base64 = Buffer.from('made up').toString('base64');
  // The second file has no type and no content, and reaches the page as an empty
  // `application/octet-stream` file.
  const virtualFiles = [
    { name: 'b.md', mimeType: 'text/markdown', base64 },
    { name: 'c', base64: '' },
  ];
  assert.deepEqual(await decide(second, { virtualFiles }), { ok: true });
  // Waits for this change before the next chooser opens, so that the order of the recorded changes
  // is certain.
  await changes(2);
  const { chooserId: third } = await openChooser();
  // An empty list is a valid decision that clears the input. The page sees a change because two
  // files were selected before.
  assert.deepEqual(await decide(third, { files: [] }), { ok: true });
  assert.deepEqual((await changes(3)).slice(1), [
    [
      ['b.md', 'text/markdown', 'made up'],
      ['c', 'application/octet-stream', ''],
    ],
    [],
  ]);

  const request = { ...conversation, files: ['a.txt'] };
  // Sets the files directly, with no click and no open chooser, and still causes a fourth change
  // in the page.
  assert.deepEqual(await page.native('setWebviewInputFiles', tab, { ...request, domPath }), {
    ok: true,
  });
  assert.equal((await changes(4)).length, 4);
  // Resolving names no tab and gives the real paths with their sizes. The text `staged` has 6
  // bytes.
  assert.deepEqual(await page.native('resolveWebviewUploadFiles', request), {
    ok: true,
    realUploadsRoot: uploads,
    totalBytes: 6,
    files: [{ realPath: join(uploads, 'a.txt'), sizeBytes: 6 }],
  });
});

test('an agent can upload in a hidden tab, but only under a policy', async () => {
  const { webContentsId: hidden } = await page.acquire('hidden', `${origin}/`);
  await page.call('setAgentControlling', 'hidden', true);
  // A press and a release together make one click. They are sent to the tab itself, since it has
  // no place in the window to click on.
  const click = async () => {
    for (const type of ['mousePressed', 'mouseReleased']) {
      const at = { x: 50, y: 50, button: 'left', clickCount: 1, modifiers: 0 };
      await page.call('sendMouse', 'hidden', { type, ...at });
    }
  };
  await click();
  assert.equal(await hub.evaluate(hidden, 'input.files.length'), 0);
  await follows(hidden, { enabled: true });
  await click();
  // Takes all events at once, so the comparison below also shows that the click before the policy
  // sent none.
  const opened = await hub.until('the chooser', () =>
    hub.evaluate<GuestFileChooserOpenedEvent[]>(page.id, 'heard.length > 0 && heard.splice(0)'),
  );
  assert.deepEqual(
    opened.map(({ webContentsId, tabKey }) => [webContentsId, tabKey]),
    [[hidden, 'hidden']],
  );
  const decision = { chooserId: opened[0]?.chooserId, ...conversation, files: ['a.txt'] };
  // `decide` is bound to `tab`, so the hidden tab's chooser is answered directly.
  assert.deepEqual(await page.native('handleWebviewFileChooser', hidden, decision), { ok: true });
  assert.equal(await hub.evaluate(hidden, 'input.files[0].name'), 'a.txt');
  // `false` means that no native picker was waiting, so neither click opened one.
  assert.equal(await hub.ask('chooseFiles', []), false);
});
