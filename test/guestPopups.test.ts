/*
 * Opens popups from pages in a running Hub and checks which become windows, which become new tabs,
 * and when they close. A test passes code to `openTab`, whose page runs it on a real click, then
 * watches the Hub's windows and the `heard` list in the Hub page. That list takes both new-tab
 * requests and download records. The tests share one tab key, so after each one the tab is
 * disposed of, its popups have to vanish and the list is emptied.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, afterEach, before, test } from 'node:test';
import type { WebviewDownloadProgress } from '../src/guest/downloads/trackedDownloads.ts';
import { ACCOUNT_SIGN_IN_HOST } from '../src/guest/siteLists.ts';
import { BrowserPage } from './browserPage.ts';
import { makeCertificate } from './certificates.ts';
import { Hub } from './hub.ts';

/**
 * Covers 100 to 700 across and 100 to 500 down, so the click at 300, 300 falls inside the tab.
 */
const SLOT = { x: 100, y: 100, width: 600, height: 400 };
/**
 * The size makes `window.open` ask for a popup; a plain link with a `_blank` target leads to a new
 * tab instead.
 */
const SIZED = 'width=400,height=500';
const SIGN_IN = `https://${ACCOUNT_SIGN_IN_HOST}/o/oauth2/auth?redirect_uri=oob`;

/** The page "/?run=…" runs that code when it is clicked, and "/to?url=…" redirects. */
const site = createServer(({ url = '' }, response) => {
  // The request holds only a path, and `URL` needs a base to parse it. The host given here has no
  // effect on the answer.
  const { pathname, searchParams } = new URL(url, 'http://site.test');
  if (pathname === '/to') {
    return response.writeHead(302, { location: searchParams.get('url') ?? '' }).end();
  }
  // Only adds the header; the branch below then sends the body. `/report.pdf` is thus downloaded,
  // while other PDFs are shown.
  if (pathname === '/report.pdf') {
    response.setHeader('content-disposition', 'attachment; filename="report.pdf"');
  }
  if (pathname.endsWith('.pdf')) {
    return response.setHeader('content-type', 'application/pdf').end('PDF');
  }
  // The code becomes a string literal inside a script element. Escaping `<` keeps a `</script>` in
  // it from ending that element early, and the literal still evaluates to the same text.
  const run = JSON.stringify(searchParams.get('run') ?? '');
  response.setHeader('content-type', 'text/html');
  // The body fills the whole height, so a click anywhere in the tab or popup reaches the handler.
  // The code runs within the click, which lets it count as the user's action.
  return response.end(`<title>Page</title><body style="height:100vh"
    ><script>onclick = () => eval(${run.replaceAll('<', '\\u003c')})</script>`);
});
let port: number;
let hub: Hub;
let page: BrowserPage;
let hubWindow: number;

before(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  ({ port } = site.address() as AddressInfo);
  hub = await Hub.start();
  page = await BrowserPage.of(hub);
  // Read before a popup can exist. From then on, each window with another id counts as a popup.
  hubWindow = (await hub.ask('windows'))[0]?.id ?? 0;
  await hub.evaluate(
    page.id,
    `void (window.heard = [],
      electronNative.onWebviewOpenNewTab((...tab) => heard.push(tab)),
      electronNative.onWebviewDownloadProgress((progress) => heard.push(progress)))`,
  );
});
after(async () => {
  // The quit also has to close an open popup.
  await openTab(openPopup(at('b.test')));
  await click();
  // Makes sure that the popup is really open when the Hub is told to quit.
  await popupsAre(1);
  await hub.quit();
  site.close();
  site.closeAllConnections();
});

/**
 * The port is the same for all hosts, so one server plays several sites that differ only in name.
 */
const at = (host: string, path = '/') => `http://${host}:${port}${path}`;

/** Shows a tab whose page runs the code when it is clicked. */
async function openTab(run: string): Promise<number> {
  // The code travels in the query, so characters such as `&` and `#` have to be encoded to arrive
  // whole.
  const url = at('a.test', `/?run=${encodeURIComponent(run)}`);
  const { webContentsId } = await page.acquire('tab', url);
  await page.show('tab', SLOT);
  return webContentsId;
}
// The list is emptied last, so records that arrive while the popups are closing don't reach the
// next test.
afterEach(async () => {
  await page.call('dispose', 'tab');
  await popupsAre(0);
  await hub.evaluate(page.id, 'void heard.splice(0)');
});

/**
 * The tab must be shown in its slot first, or the click misses the page.
 */
async function click(): Promise<void> {
  await page.pointAtTab(hubWindow, 300, 300);
  await hub.ask('click', hubWindow, 300, 300);
}
/**
 * Gives code as text and opens nothing by itself. The values are written as JSON so that their
 * quotes hold when the text is placed in other code.
 */
const openPopup = (url: string, features = SIZED) =>
  `window.open(${JSON.stringify(url)}, '_blank', ${JSON.stringify(features)})`;

const popups = async () => (await hub.ask('windows')).filter(({ id }) => id !== hubWindow);

/**
 * Waits for exactly this number, whether windows are still opening or closing. For 0 it gives an
 * empty array, which is truthy and so ends the wait as well.
 */
const popupsAre = (count: number) =>
  hub.until(`${count} popups`, async () => {
    const open = await popups();
    return open.length === count ? open : undefined;
  });

/** The page whose address begins with `url`, once it has loaded. */
const pageAt = (url: string) =>
  hub.until(`the page ${url}`, async () => {
    const shown = (await hub.ask('pages')).find((each) => each.url.startsWith(url));
    return shown && !shown.loading ? shown.id : undefined;
  });

test('a click opens a popup, whose title shows its origin and which can reach its opener', async () => {
  const tab = await openTab(openPopup(at('b.test')));
  // The same call without a click must open nothing.
  await hub.evaluate(tab, `void ${openPopup(at('b.test'))}`);
  assert.deepEqual(await popups(), []);
  await click();
  const [popup] = await popupsAre(1);
  assert.deepEqual([popup?.bounds.width, popup?.bounds.height], [400, 500]);
  const id = await pageAt(at('b.test'));
  const title = `Not secure [http://b.test:${port}] Page`;
  await hub.until(title, async () => (await popups())[0]?.title === title);
  // The tab puts the message it receives in its title, so the title event below proves that the
  // popup's `opener` led back to this tab.
  await hub.evaluate(tab, `void (onmessage = ({ data }) => { document.title = data })`);
  await hub.evaluate(id, `opener.postMessage('Heard', '*')`);
  await page.event('page-title-updated', (event) => event.title === 'Heard');
});

test('tabs and popups show PDFs in the engine’s own viewer', async () => {
  const url = at('a.test', '/shown.pdf');
  const tab = await openTab(openPopup(url));
  await click();
  const popup = await pageAt(url);
  await hub.evaluate(tab, `void (location = '/shown.pdf')`);
  for (const id of [popup, tab]) {
    // The viewer has a frame of its own, and adds one for the document when it has loaded.
    await hub.until('the document in its viewer', async () => {
      // The frames are expected in the order page, viewer, document. Until the viewer has been
      // added, the default keeps `startsWith` from failing and the wait goes on.
      const [, viewer = '', shown] = await hub.ask('frames', id);
      return viewer.startsWith('chrome-extension:') && shown === url;
    });
  }
});

test('a tab has two popups at most', async () => {
  const tab = await openTab(
    `(window.answers ??= []).push({ isOpen: !!${openPopup(at('b.test'))}, time: Date.now() })`,
  );
  type Answers = { isOpen: boolean; time: number }[];
  // A popup soon after another is refused for that; after a second only their number counts.
  await hub.until('a lasting refusal', async () => {
    // Clicks until an answer comes more than a second after the second popup opened. With popups
    // at 0 and 1200 ms, an answer at 2300 ms ends the wait. Since no more than two may open, that
    // answer has to be a refusal, and one that is not due to the short interval.
    await click();
    const answers = await hub.evaluate<Answers>(tab, 'window.answers ?? []');
    const opened = answers.filter(({ isOpen }) => isOpen);
    assert.ok(opened.length <= 2);
    return opened[1] && answers.some(({ time }) => time - (opened[1]?.time ?? 0) > 1000);
  });
  await popupsAre(2);
});

test('a popup warns of its certificate in the title, and explains it in the connection info', async (t) => {
  // The certificate names the right host, so the error expected below is about its issuer and not
  // about the name.
  const server = createSecureServer(makeCertificate({ names: ['bad.test'] }), (_, response) =>
    response.end(),
  );
  await once(server.listen(0, '127.0.0.1'), 'listening');
  t.after(() => server.close());
  const origin = `https://bad.test:${(server.address() as AddressInfo).port}`;
  await openTab(openPopup(at('b.test')));
  await click();
  const [popup] = await popupsAre(1);
  const shown = await pageAt(at('b.test'));
  await page.painted(shown);
  // The popup first shows an ordinary page and then moves to the bad certificate, so the warning
  // has to replace a title that is already there.
  await hub.evaluate(shown, `void (location.href = '${origin}')`);
  // Nothing follows the origin, because the warning stands where the page's title would be.
  const title = `⚠ Not secure [${origin}]`;
  await hub.until(title, async () => (await popups())[0]?.title === title);
  await hub.ask('click', popup?.id ?? 0, 100, 100, 'right');
  await hub.until('the menu', () => hub.ask('popup'));
  await hub.ask('choosePopupItem', 'Connection info…');
  // The box must belong to the popup's window and not to the Hub's.
  const [box] = await hub.ask('boxes');
  assert.deepEqual([box?.title, box?.message, box?.window], ['Connection info', origin, popup?.id]);
  assert.match(box?.detail ?? '', /Error: net::ERR_CERT_AUTHORITY_INVALID\nIssued to: bad\.test\n/);
  // Answered so that the box doesn't stay open for the tests that follow.
  await hub.ask('answerBox', 'OK');
});

/** The first new tab that the Hub page was asked to open: its address, and the tab that asked. */
const newTab = () => hub.evaluate<[string, number] | null>(page.id, 'heard[0] ?? null');

test('a link to a new tab asks the Hub page for one', async () => {
  const tab = await openTab(`const link = document.createElement('a');
    Object.assign(link, { href: '${at('b.test')}', target: '_blank' }).click()`);
  await click();
  assert.deepEqual(await hub.until('a new tab', newTab), [at('b.test'), tab]);
  assert.deepEqual(await popups(), []);
});

test('an agent’s page opens ten tabs in ten seconds at most without a click', async () => {
  // Taken before the tab opens, so the measured time can't be shorter than the time in which the
  // windows were asked for.
  const begun = performance.now();
  const tab = await openAgentTab('');
  const open = `for (let n = 0; n < 15; n++) window.open('/' + n)`;
  await hub.evaluate(tab, `{ ${open} }`);
  // The count is taken only after this later navigation has been reported, which gives the
  // requests before it time to reach the Hub page.
  await page.call('navigate', 'tab', at('a.test', '/done'));
  await page.event('did-navigate', ({ url }) => url === at('a.test', '/done'));
  const opened = await hub.evaluate<number>(page.id, 'heard.length');
  // A slow machine needs longer for the fifteen windows.
  const periods = Math.ceil((performance.now() - begun) / 10_000);
  // Within ten seconds there is one period, and exactly ten tabs must have opened. After 12
  // seconds there are two, so all fifteen may have.
  assert.ok(opened >= 10 && opened <= 10 * periods, `${opened} tabs in ${periods} periods`);
});

test('a popup that opens a window gets a new tab instead', async () => {
  // Encoded here for the popup's address and once more by `openTab` for the tab's. Each page's
  // request undoes one layer.
  const run = encodeURIComponent(openPopup(at('c.test')));
  const tab = await openTab(openPopup(at('b.test', `/?run=${run}`)));
  await click();
  const [popup] = await popupsAre(1);
  await pageAt(at('b.test'));
  // Repeated clicks may ask for several tabs, but `newTab` gives the first, so the result stays
  // the same.
  const asked = await hub.until('a new tab', async () => {
    // A page takes no clicks before its first paint.
    await hub.ask('click', popup?.id ?? 0, 100, 100).catch(() => {});
    return newTab();
  });
  // The request names the tab as its source and not the popup that was clicked.
  assert.deepEqual(asked, [at('c.test'), tab]);
  assert.ok((await popups()).every(({ id }) => id === popup?.id));
});

test('a popup closes when its tab is hidden or shows another site, or the Hub page goes elsewhere', async () => {
  const tab = await openTab(`window.answer = !!${openPopup(at('b.test'))}`);
  const open = async () => {
    // A popup soon after another is refused.
    await hub.until('permission', async () => {
      // Cleared before each click, so an answer from the previous try can't be taken for the new
      // one.
      await hub.evaluate(tab, 'void (window.answer = undefined)');
      await click();
      await hub.until('an answer', () => hub.evaluate(tab, 'answer !== undefined'));
      return hub.evaluate(tab, 'answer');
    });
    await popupsAre(1);
  };
  await open();
  // Changing only the fragment, in the tab or in the Hub page, must leave the popup open. The
  // event is awaited so that the change has taken effect before the windows are counted.
  await hub.evaluate(tab, `void (location.hash = 'a')`);
  await hub.evaluate(page.id, `void (location.hash = 'a')`);
  await page.event('did-navigate-in-page');
  assert.equal((await popups()).length, 1);
  // No page is loaded here, yet a new path in the Hub page is enough to close the popup.
  await hub.evaluate(page.id, `void history.pushState({}, '', '/elsewhere')`);
  await popupsAre(0);
  await open();
  await page.call('hide', 'tab');
  await popupsAre(0);
  // A hidden tab can't be clicked, so it has to be shown again before the next popup.
  await page.show('tab', SLOT);
  await open();
  await page.call('navigate', 'tab', at('c.test'));
  await popupsAre(0);
});

test('a popup of an embedded page stays open while the tab stays on its site', async () => {
  const tab = await openTab('');
  // Clicked more than once, it still opens one popup.
  const run = encodeURIComponent(`window.popup ??= ${openPopup(at('c.test'))}`);
  const embedded = at('b.test', `/?run=${run}`);
  // The promise settles when the frame has loaded, so the clicks below don't start on an empty
  // frame.
  await hub.evaluate(
    tab,
    `new Promise((resolve) => {
      const frame = document.body.appendChild(document.createElement('iframe'));
      frame.style = 'position:fixed;inset:0;width:100%;height:100%';
      frame.onload = () => resolve(1);
      frame.src = ${JSON.stringify(embedded)};
    })`,
  );
  await hub.until('the popup', async () => {
    // Chromium passes clicks on to the tab's own page until the frame has painted.
    await click();
    return (await popups()).length > 0;
  });
  await popupsAre(1);
  await pageAt(at('c.test'));
  // The tab's address changes but its site doesn't, so the popup stays. The move to `d.test` below
  // is what closes it.
  await hub.evaluate(tab, `void history.replaceState({}, '', '/next')`);
  await page.event('did-navigate-in-page', ({ url }) => url === at('a.test', '/next'));
  assert.equal((await popups()).length, 1);
  await page.call('navigate', 'tab', at('d.test'));
  await popupsAre(0);
});

test('a popup that leads to a sign-in closes, and the system browser opens it', async () => {
  // The sign-in address has a query of its own, so it is encoded to stay a single parameter of the
  // redirect.
  const to = at('b.test', `/to?url=${encodeURIComponent(SIGN_IN)}`);
  await openTab(openPopup(to));
  await click();
  await hub.until('the system browser', async () => (await hub.ask('opened')).length > 0);
  await popupsAre(0);
  // Exactly one address was opened, with its query intact.
  assert.deepEqual(await hub.ask('opened'), [{ how: 'url', target: SIGN_IN }]);
});

const downloadIn = (state: WebviewDownloadProgress['state']) =>
  hub.until(`a download ${state}`, async () => {
    const heard = await hub.evaluate<WebviewDownloadProgress[]>(page.id, 'heard');
    // New-tab entries in the list are arrays without a `state`, so they are passed over. The first
    // match is given, not the latest.
    return heard.find((progress) => progress.state === state);
  });

test('a popup’s download is reported for its tab, and closes the popup', async () => {
  const tab = await openTab(openPopup(at('a.test', '/report.pdf')));
  await click();
  const { webContentsId, openerWebContentsId } = await downloadIn('completed');
  // Both ids are the tab's, although the popup made the request.
  assert.deepEqual([webContentsId, openerWebContentsId], [tab, tab]);
  await popupsAre(0);
});

/** Opens a tab whose downloads are an agent's. */
async function openAgentTab(run: string): Promise<number> {
  const tab = await openTab(run);
  // Agent tabs in this file share this folder, so a test that expects a plain file name needs that
  // name to be still unused.
  const folder = join(hub.userData, 'brain', 'chat', 'scratch');
  await page.native('setWebviewDownloadDirectory', tab, folder);
  return tab;
}

test('a certificate that the user let pass in a tab is accepted for its popups and downloads, too', async (t) => {
  const certificate = makeCertificate({ names: ['bad.test'] });
  // A click on the page opens an empty popup and sends it to `/file`, which is a download.
  // Permission is given only in the tab, so the popup and the approved download both have to make
  // use of it.
  const server = createSecureServer(certificate, ({ url }, response) => {
    if (url === '/file') return response.setHeader('content-disposition', 'attachment').end('file');
    response.setHeader('content-type', 'text/html');
    return response.end(`<title>Shown</title>
      <body style="height:100vh" onclick="open('').location = '/file'">`);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  t.after(() => server.close().closeAllConnections());
  const url = `https://bad.test:${(server.address() as AddressInfo).port}/`;
  const tab = await openAgentTab('');
  await page.call('navigate', 'tab', url);
  await hub.until('permission', () => page.native('allowWebviewCertificate', tab, url));
  await page.call('navigate', 'tab', url);
  // The tab showed another page before, so the title is checked to make sure that the click lands
  // on the new one.
  await page.event('did-stop-loading', (event) => event.title === 'Shown');
  await click();
  const { id } = await downloadIn('awaiting_approval');
  await page.native('resolveWebviewDownload', id, true);
  await downloadIn('completed');
});

test('a hidden popup of an agent’s page closes when its first page fails to load', async () => {
  // Port 1 is on Chromium's list of blocked ports, so the load fails without a server being
  // involved.
  const tab = await openAgentTab(`(window.popup = open('')).location = 'http://a.test:1/'`);
  await click();
  // Seen from the opener first, then from the list of windows, so the popup has to be gone for
  // both.
  await hub.until('the end of the popup', () => hub.evaluate(tab, 'window.popup?.closed'));
  await popupsAre(0);
});

test('a popup in which an agent’s page downloads stays hidden', async () => {
  await openAgentTab(`open('').location = '/report.pdf'`);
  await click();
  const { id, savePath } = await downloadIn('awaiting_approval');
  assert.equal(savePath, join(hub.userData, 'brain', 'chat', 'scratch', 'report.pdf'));
  // There is one popup window, and it stays invisible while the question is open.
  assert.deepEqual(
    (await popups()).map(({ visible }) => visible),
    [false],
  );
  await hub.evaluate(page.id, `electronNative.resolveWebviewDownload('${id}', true)`);
  await downloadIn('completed');
  // The hidden window must not outlive its download.
  await popupsAre(0);
});
