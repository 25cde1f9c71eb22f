/*
 * Checks which addresses a tab may open, when a sign-in goes to the system browser, and what
 * happens to a tab's DevTools once an agent gets it. The server's pages consist of one link that
 * fills the view, so `click` can follow it at a fixed point of the window. Call `showTab` first,
 * then `showLinkTo`, then `click`. The server notes requested paths in `asked`, which is never
 * emptied, so a new test needs paths of its own. Each test disposes the tab it acquired.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync, symlinkSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { ACCOUNT_SIGN_IN_HOST } from '../src/guest/siteLists.ts';
import { BrowserPage } from './browserPage.ts';
import { Hub } from './hub.ts';

/** Pages that are one link to the address in their query, or redirect to it. */
const site = createServer(({ url = '' }, response) => {
  // A request holds only a path and query, so `URL` needs some base; its host is not used.
  const { pathname, searchParams } = new URL(url, 'http://site.test');
  const target = searchParams.get('to') ?? '';
  asked.push(pathname);
  response.setHeader('content-type', 'text/html');
  if (pathname === '/redirect') response.writeHead(302, { location: target });
  response.end(`<a href="${target}" style="position:fixed;inset:0">${pathname}</a>`);
});
const asked: string[] = [];
let port: number;
let hub: Hub;
let page: BrowserPage;

before(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  // The parentheses are needed because a statement that begins with a brace would be read as a
  // block.
  ({ port } = site.address() as AddressInfo);
  hub = await Hub.start();
  page = await BrowserPage.of(hub);
});
after(async () => {
  await hub.quit();
  site.close();
});

const at = (host: string, path: string, to = '') =>
  `http://${host}:${port}${path}?to=${encodeURIComponent(to)}`;

/**
 * `state` makes the addresses differ, so a test can tell which sign-in was opened.
 */
const signIn = (state: number) =>
  `https://${ACCOUNT_SIGN_IN_HOST}/o/oauth2/auth?redirect_uri=oob&state=${state}`;

/**
 * The tab covers 100 to 700 across and 100 to 500 down, so the point (300, 300) used by `click`
 * falls inside it.
 */
async function showTab(tabKey: string): Promise<number> {
  const { webContentsId } = await page.acquire(tabKey);
  await page.call('show', tabKey, { x: 100, y: 100, width: 600, height: 400 });
  return webContentsId;
}

/** Loads a page in the tab whose only link leads to the address. */
async function showLinkTo(tabKey: string, to: string): Promise<void> {
  const url = at('a.test', '/link', to);
  await page.forgetEvents();
  await page.call('navigate', tabKey, url);
  // Matching the address skips events of other pages. The page must also have been painted before
  // a click can be relied on to hit its link.
  const { webContentsId } = await page.event('did-stop-loading', (event) => event.url === url);
  await page.painted(webContentsId);
}

async function click(): Promise<void> {
  const [window] = await hub.ask('windows');
  await hub.ask('click', window?.id ?? 0, 300, 300);
}

test('links of a remote page can’t open addresses of this machine or files', async () => {
  await showTab('local');
  const secret = at('localhost', '/secret');
  // Covers a direct link, a detour through a remote page that redirects to this machine, and a
  // file. The redirecting page itself may be requested, but its target may not.
  for (const target of [secret, at('b.test', '/redirect', secret), 'file:///etc/passwd']) {
    await showLinkTo('local', target);
    await click();
    // Otherwise the next page would load before the click counts.
    if (target.includes('/redirect')) {
      await hub.until('the redirect', () => asked.includes('/redirect'));
    }
  }
  // A link that works shows that the clicks before it had their time.
  await showLinkTo('local', at('b.test', '/open'));
  await click();
  await hub.until('the open page', () => asked.includes('/open'));
  assert.equal(asked.includes('/secret'), false);
  await page.call('dispose', 'local');
});

test('a tab that the Hub page opens with a file’s address stays blank', async () => {
  const { webContentsId } = await page.acquire('file', 'file:///etc/passwd');
  const shown = (await hub.ask('pages')).find(({ id }) => id === webContentsId);
  // An address that is still empty counts as blank too. The fallback `no page` fails the match, so
  // a tab missing from the list can't pass.
  assert.match(shown?.url ?? 'no page', /^(about:blank)?$/);
  await page.call('dispose', 'file');
});

test('a sign-in opens in the system browser once for each click', async () => {
  const tab = await showTab('sign-in');
  const opened = async () => (await hub.ask('opened')).map(({ target }) => target);
  await showLinkTo('sign-in', signIn(1));
  // A click made by a script must not open anything, so `signIn(1)` is absent from the list at the
  // end.
  await hub.evaluate(tab, 'void document.links[0].click()');
  await showLinkTo('sign-in', signIn(2));
  await click();
  await hub.until('the system browser', async () => (await opened()).length > 0);
  // Clicks the same link again right after the first sign-in, which must not open `signIn(2)`
  // twice.
  await click();
  await showLinkTo('sign-in', signIn(3));
  await hub.until('the next sign-in', async () => {
    // A second sign-in is refused within a second of the first.
    await click();
    return (await opened()).length > 1;
  });
  // Comparing the whole list shows that neither the scripted click nor the repeated ones added an
  // entry.
  assert.deepEqual(await opened(), [signIn(2), signIn(3)]);
  await page.call('dispose', 'sign-in');
});

test('DevTools of a tab close when an agent gets the tab', async () => {
  const tab = await showTab('armed');
  const brain = join(hub.userData, 'brain');
  // `JSON.stringify` gives a quoted string for a folder and `null` for none, and both fit into the
  // code as they are.
  const arm = (folder: string | null) =>
    hub.evaluate(
      page.id,
      `electronNative.setWebviewDownloadDirectory(${tab}, ${JSON.stringify(folder)})`,
    );
  // The tools must be open before the folder is set, or there would be nothing to close.
  await page.call('control', 'armed', 'openDevTools');
  const folder = join(brain, 'chat', 'scratch');
  // The answer is the folder as it was taken over, without the slash at its end.
  assert.equal(await arm(`${folder}/`), folder);
  await hub.until('the closed tools', () =>
    hub.output.includes(`Closing guest DevTools (webContentsId=${tab}) while under agent control`),
  );
  assert.equal(await arm(null), null);

  // This would throw if the folder existed, so setting a download folder below it has not created
  // it.
  mkdirSync(brain);
  const linked = join(brain, 'linked');
  symlinkSync(hub.userData, linked);
  // The error names the link itself, not the longer path that was passed. Only the end is
  // compared, as the message may have text before it.
  await assert.rejects(arm(join(linked, 'scratch')), (error: Error) =>
    error.message.endsWith(`brainDownloadsDir rejects symbolic link segment: "${linked}"`),
  );
  await page.call('dispose', 'armed');
});
