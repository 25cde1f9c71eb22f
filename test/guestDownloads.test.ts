/*
 * Drives downloads in a running Hub against a local web server, and checks both the progress
 * records that reach the Hub page and the files left on disk. A test opens a tab, sends it to a
 * path and waits until a record with a certain state has arrived. The Hub, its page, the server's
 * `answers` and the request log `asked` are shared by the tests, so what one test leaves there is
 * still present in the next. Only the page's list of records is emptied before each test, and
 * agent tests keep their files apart by using a chat name of their own.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { createServer, type RequestListener, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, before, beforeEach, test } from 'node:test';
import type { WebviewDownloadProgress } from '../src/guest/downloads/trackedDownloads.ts';
import { BrowserPage } from './browserPage.ts';
import { makeCertificate } from './certificates.ts';
import { Hub } from './hub.ts';

/**
 * One byte per character, so 200,000 bytes. Comparing a saved file with it also catches one that
 * was cut short.
 */
const BODY = 'x'.repeat(200_000);

/** The server's answer for each path. Tests add their own. */
const answers: Record<string, (response: ServerResponse) => void> = {
  '/': (response) => response.setHeader('content-type', 'text/html').end('<title>Page</title>'),
  '/report.pdf': (response) => attach(response).end(BODY),
  '/shown.pdf': (response) => response.setHeader('content-type', 'application/pdf').end(BODY),
};
/**
 * Logs the request before choosing the answer, so a path that ends in a 404 is counted as well.
 * The lookup takes the request's whole address, query included. Browsers don't send fragments, so
 * `/shown.pdf#page=2` arrives as `/shown.pdf`.
 */
const serve: RequestListener = ({ url = '' }, response) => {
  asked.push(url);
  const answer = answers[url] ?? ((response) => response.writeHead(404).end());
  answer(response);
};
const site = createServer(serve);
/**
 * Grows over the whole run and is not emptied between tests. Whoever counts a path here has to
 * know which tests asked for it before.
 */
const asked: string[] = [];
let origin: string;
let hub: Hub;
let page: BrowserPage;

// Port 0 lets the system pick a free port, so `origin` can be built only once the server listens.
before(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  origin = `http://site.test:${(site.address() as AddressInfo).port}`;
  hub = await Hub.start();
  page = await BrowserPage.of(hub);
  // The listener is in place before a test opens its first tab, so early records are not missed.
  // `downloads` is a global of the page, and later scripts read and empty it by that name.
  await hub.evaluate(
    page.id,
    `void (window.downloads = [],
      electronNative.onWebviewDownloadProgress((progress) => downloads.push(progress)))`,
  );
});
after(async () => {
  await hub.quit();
  // `close` stops new connections but leaves active ones open, so those are dropped as well.
  // Otherwise one of them could keep the process alive.
  site.close();
  site.closeAllConnections();
});
beforeEach(() => hub.evaluate(page.id, 'void downloads.splice(0)'));

/**
 * The attachment header makes Chromium download the response instead of showing it. The response
 * is returned unfinished, so the caller goes on with `end`, `write` or more headers.
 */
function attach(response: ServerResponse, type = 'application/pdf', name = 'report.pdf') {
  response.setHeader('content-type', type);
  return response.setHeader('content-disposition', `attachment; filename="${name}"`);
}

/**
 * One download leaves several records, one for each report, in the order of their arrival.
 */
const heard = () => hub.evaluate<WebviewDownloadProgress[]>(page.id, 'downloads');

/** Waits until so many downloads have come to a state, and gives their records. */
function downloadsIn(state: WebviewDownloadProgress['state'], count = 1) {
  // Counts records that have the state at any point in the list, not downloads that are in it now.
  // An earlier match therefore still counts: to wait for a second question in one test, ask for a
  // count of 2 and take the last.
  return hub.until(`${count} ${state}`, async () => {
    const inState = (await heard()).filter((progress) => progress.state === state);
    return inState.length >= count ? inState : undefined;
  });
}
/**
 * Gives the latest match but doesn't wait for a newer one if an old one is there. The cast holds
 * because at least one record has been found by then.
 */
const downloadIn = async (state: WebviewDownloadProgress['state']) =>
  (await downloadsIn(state)).at(-1) as WebviewDownloadProgress;

/** Opens a tab on the site. With a folder, its downloads are an agent's. */
async function openTab(tabKey: string, folder?: string): Promise<number> {
  const { webContentsId } = await page.acquire(tabKey, `${origin}/`);
  // Set after the first page has loaded and before the test goes anywhere else, so downloads from
  // the next visit on belong to the agent.
  if (folder) await page.native('setWebviewDownloadDirectory', webContentsId, folder);
  return webContentsId;
}
const visit = (tabKey: string, path: string) => page.call('navigate', tabKey, origin + path);

const userFolder = () => join(hub.userData, 'Downloads');
/**
 * The tests compare exact contents of these folders, so two tests must not use the same `chat`.
 */
const agentFolder = (chat: string) => join(hub.userData, 'brain', chat, 'scratch');
/** The files in a folder, without Chromium's temporary ones. */
const filesIn = (folder: string) =>
  existsSync(folder)
    ? readdirSync(folder, 'utf8')
        .filter((name) => name[0] !== '.')
        .sort()
    : [];

test('a file that the user downloads twice at once is saved twice', async () => {
  await Promise.all(['one', 'two'].map((tabKey) => openTab(tabKey)));
  await Promise.all(['one', 'two'].map((tabKey) => visit(tabKey, '/report.pdf')));
  const done = await downloadsIn('completed', 2);
  // Which tab gets the plain name is not fixed, but the sorted list is: the space in `report
  // (1).pdf` comes before the dot in `report.pdf`.
  assert.deepEqual(filesIn(userFolder()), ['report (1).pdf', 'report.pdf']);
  for (const { id, savePath, isAgentDownload } of done) {
    assert.equal(readFileSync(savePath, 'utf8'), BODY);
    assert.equal(isAgentDownload, false);
    // The records of the two downloads can be mixed, so they are separated by id. Only the first
    // two states are compared, since the number of progress reports may vary.
    const states = (await heard()).filter((progress) => progress.id === id);
    const [first, second] = states.map(({ state }) => state);
    assert.deepEqual([first, second], ['started', 'progressing']);
  }
  assert.equal(await page.native('openWebviewDownload', done[0]?.id), true);
  assert.deepEqual(await hub.ask('opened'), [{ how: 'path', target: done[0]?.savePath }]);
});

test('a download that breaks off has ended, and its file name is free again', async () => {
  // Chromium tries a few times to get the rest.
  answers['/cut.pdf'] = (response) => {
    // Promises 100 bytes, of which only the four of `half` are sent. The connection is cut in the
    // callback of `write`, so the headers and those bytes have been handed over first. `undefined`
    // selects the default type.
    attach(response, undefined, 'cut.pdf').setHeader('content-length', 100);
    response.write('half', () => response.destroy());
  };
  await openTab('one');
  await visit('one', '/cut.pdf');
  const { id, savePath } = await downloadIn('interrupted');
  // Replaced only after the first download has ended, so its own retries can't receive the full
  // file.
  answers['/cut.pdf'] = (response) => attach(response, undefined, 'cut.pdf').end(BODY);
  await visit('one', '/cut.pdf');
  // The same path as before, not a numbered one like `cut (1).pdf`, shows that the broken download
  // no longer holds the name.
  assert.equal((await downloadIn('completed')).savePath, savePath);
  // Looks at the first download alone: the retries must not show up as a second start, and it must
  // end exactly once.
  const ends = (await heard()).filter((one) => one.id === id && one.state !== 'progressing');
  assert.deepEqual(
    ends.map(({ state }) => state),
    ['started', 'interrupted'],
  );
});

test('an agent’s download waits for the user’s answer, which counts once', async () => {
  const folder = agentFolder('waits');
  await openTab('agent', folder);
  await visit('agent', '/report.pdf');
  const { id, savePath } = await downloadIn('awaiting_approval');
  // The path is already settled while the download waits, but the empty folder shows that nothing
  // has been written there.
  assert.equal(savePath, join(folder, 'report.pdf'));
  assert.deepEqual(filesIn(folder), []);
  // A second Hub window knows the id but doesn't own the download, so its answer is refused and
  // the question stays open for the right page.
  await hub.ask('chooseMenuItem', 'New Window');
  const stranger = await hub.page(1);
  const answer = `electronNative.resolveWebviewDownload('${id}', true)`;
  assert.equal(await hub.evaluate(stranger, answer), false);
  assert.equal(await page.native('resolveWebviewDownload', id, true), true);
  // The question was used up by the approval above, so a later refusal returns false and the
  // download still completes.
  assert.equal(await page.native('resolveWebviewDownload', id, false), false);
  assert.equal((await downloadIn('completed')).id, id);
  assert.equal(readFileSync(savePath, 'utf8'), BODY);

  await visit('agent', '/report.pdf');
  // The record of the first question is still in the list, so the second one is the last of two.
  const second = (await downloadsIn('awaiting_approval', 2)).at(-1);
  assert.equal(await page.native('resolveWebviewDownload', second?.id, false), true);
  assert.equal((await downloadIn('cancelled')).id, second?.id);
  assert.deepEqual(filesIn(folder), ['report.pdf']);
});

test('an agent’s download that is the response to a form is not requested again by its address', async () => {
  answers['/export'] = (response) => attach(response).end(BODY);
  const folder = agentFolder('form');
  const tab = await openTab('form', folder);
  // The form posts to `/export`, with a fragment that is not part of the request. The count below
  // therefore looks for `/export` alone.
  await hub.evaluate(
    tab,
    `document.body.innerHTML = '<form method="post" action="/export#part"></form>';
     document.forms[0].submit()`,
  );
  await downloadIn('interrupted');
  // The one request is the form's own. Fetching the address again would have added a second, so
  // this has to be counted before the visit below, which asks for the same path.
  assert.equal(asked.filter((path) => path === '/export').length, 1);
  assert.deepEqual(filesIn(folder), []);
  await visit('form', '/export');
  await downloadIn('awaiting_approval');
});

/** Approves an agent's download whose server answers the second request in another way. */
async function approveChanging(name: string, secondAnswer: (response: ServerResponse) => void) {
  const path = `/${name}`;
  // The first request swaps the answer for its path, so the request that follows the approval gets
  // `secondAnswer`. The name serves as path, tab key and chat, and so has to be new for each call.
  answers[path] = (response) => {
    answers[path] = secondAnswer;
    attach(response).end(BODY);
  };
  await openTab(name, agentFolder(name));
  await visit(name, path);
  const { id } = await downloadIn('awaiting_approval');
  await page.native('resolveWebviewDownload', id, true);
  return id;
}

test('a file that comes after its download was cancelled is not saved', async () => {
  const before = filesIn(userFolder());
  const late = Promise.withResolvers<ServerResponse>();
  // `late.resolve` serves as the second answer: it hands the open response to the test and sends
  // nothing. The promise thus settles when the request after the approval has arrived.
  const id = await approveChanging('late.pdf', late.resolve);
  const response = await late.promise;
  // Listens before the cancellation, because the connection may close before the test gets to wait
  // for it.
  const closed = once(response, 'close');
  assert.equal(await page.native('cancelWebviewDownload', id), true);
  await downloadIn('cancelled');
  // The response never ends by itself.
  attach(response).write(BODY);
  await closed;
  assert.deepEqual(filesIn(agentFolder('late.pdf')), []);
  // Earlier tests have left files in the user's folder, so it is compared with its state at the
  // start instead of with an empty list.
  assert.deepEqual(filesIn(userFolder()), before);
  const asks = (await heard()).filter(({ state }) => state === 'awaiting_approval');
  assert.equal(asks.length, 1, 'the user is not asked again');
});

test('an approved download is cancelled if it now comes from another site, or is a web page', async () => {
  // Another host name with the same port, so the redirect leads to a different site.
  const elsewhere = `${origin.replace('site.test', 'other.test')}/report.pdf`;
  await approveChanging('moved.pdf', (response) =>
    response.writeHead(302, { location: elsewhere }).end(),
  );
  assert.equal((await downloadIn('cancelled')).blockedReason, undefined);
  // Without this, the next wait for `cancelled` would find the record of the redirected download
  // at once.
  await hub.evaluate(page.id, 'void downloads.splice(0)');
  await approveChanging('page.pdf', (response) => attach(response, 'text/html').end(BODY));
  assert.equal((await downloadIn('cancelled')).blockedReason, 'blocked_format');
  assert.deepEqual([...filesIn(agentFolder('moved.pdf')), ...filesIn(agentFolder('page.pdf'))], []);
});

test('a PDF that an agent opens is also saved, once and without a question', async () => {
  const folder = agentFolder('shown');
  await openTab('shown', folder);
  // The fragment must end up neither in the file name nor in the request.
  await visit('shown', '/shown.pdf#page=2');
  const { savePath } = await downloadIn('completed');
  assert.equal(savePath, join(folder, 'shown.pdf'));
  assert.equal(readFileSync(savePath, 'utf8'), BODY);
  assert.ok((await heard()).every(({ state }) => state !== 'awaiting_approval'));
  // One request shows the PDF and the other saves it. The total holds because no earlier test asks
  // for this path; the HTTPS test, which does, comes later.
  assert.equal(asked.filter((path) => path === '/shown.pdf').length, 2);
});

test('PDFs are also saved from a server whose certificate the user let pass', async (t) => {
  const secure = createSecureServer(makeCertificate({ names: ['site.test'] }), serve);
  t.after(() => secure.close().closeAllConnections());
  await once(secure.listen(0, '127.0.0.1'), 'listening');
  const url = `https://site.test:${(secure.address() as AddressInfo).port}/shown.pdf`;
  const tab = await openTab('passed', agentFolder('passed'));
  await page.call('navigate', 'passed', url);
  // The navigation before this runs into the certificate. Permission is asked for repeatedly until
  // it is granted, and only then can the second navigation show the PDF.
  await hub.until('the refusal', () => page.native('allowWebviewCertificate', tab, url));
  await page.call('navigate', 'passed', url);
  assert.equal((await downloadIn('completed')).savePath, join(agentFolder('passed'), 'shown.pdf'));
});

test('nothing is saved if the address of a shown PDF answers the second request with something else', async () => {
  const elsewhere = origin.replace('site.test', 'other.test');
  const seconds: Record<string, (response: ServerResponse) => void> = {
    away: (response) => response.writeHead(302, { location: `${elsewhere}/secret.pdf` }).end(),
    page: (response) => response.setHeader('content-type', 'text/plain').end('secret'),
  };
  for (const [name, second] of Object.entries(seconds)) {
    await hub.evaluate(page.id, 'void downloads.splice(0)');
    // The first request gets a PDF to show and swaps the answer, so the request that would save it
    // gets the redirect or the plain text.
    answers[`/${name}`] = (response) => {
      answers[`/${name}`] = second;
      response.setHeader('content-type', 'application/pdf').end(BODY);
    };
    const folder = agentFolder(name);
    await openTab(name, folder);
    await visit(name, `/${name}`);
    // Index 1 is undefined until the path has been asked for twice. Without this wait, an empty
    // folder might only mean that saving had not begun.
    await hub.until('the second request', () => asked.filter((path) => path === `/${name}`)[1]);
    await hub.until('the end', async () => {
      const { state } = (await heard()).at(-1) ?? {};
      return state === 'cancelled' || state === 'interrupted';
    });
    assert.deepEqual(filesIn(folder), [], name);
  }
  // The redirect's target has the same port, so following it would have left this path in the log.
  assert.equal(asked.includes('/secret.pdf'), false);
});

test('a page that leads from one PDF to the next needs the user’s approval after a few', async () => {
  // Each PDF sends the tab on to the next, from `/chain0.pdf` to `/chain7.pdf`; `/chain8.pdf` has
  // no answer and ends the chain with a 404. Of the eight, five are saved unasked and three wait.
  for (let index = 0; index < 8; index++) {
    answers[`/chain${index}.pdf`] = (response) => {
      response.setHeader('refresh', `0;url=/chain${index + 1}.pdf`);
      response.setHeader('content-type', 'application/pdf').end(BODY);
    };
  }
  const folder = agentFolder('chain');
  await openTab('chain', folder);
  await visit('chain', '/chain0.pdf');
  await downloadsIn('awaiting_approval', 3);
  await downloadsIn('completed', 5);
  assert.equal(filesIn(folder).length, 5);
});

test('a `blob:` download can be approved, too, also one of a frame from another site', async () => {
  const folder = agentFolder('made');
  const tab = await openTab('made', folder);
  // Builds a script that clicks a download link. The text is both the content and the file name,
  // so `made` becomes `made.txt`; the last case passes a `data:` address instead of a blob.
  const make = (text: string, href = `URL.createObjectURL(new Blob(['${text}']))`) =>
    `void Object.assign(document.createElement('a'), {
      href: ${href}, download: '${text}.txt' }).click()`;
  answers['/maker'] = (response) =>
    response.setHeader('content-type', 'text/html').end(`<script>${make('framed')}</script>`);
  const source = `${origin.replace('site.test', 'other.test')}/maker`;
  const embed = `void (document.body.innerHTML = '<iframe src="${source}"></iframe>')`;
  // The index is also the number of files saved so far. In the third round it is 2: two files are
  // there, the third question is awaited, and after the approval the third completion.
  for (const [index, [text, code]] of [
    ['made', make('made')],
    ['framed', embed],
    // The sandboxed frame can't download it.
    [
      'spelt',
      `document.body.innerHTML = '<iframe sandbox srcdoc=""></iframe>'; ${make('spelt', "'data:,spelt'")}`,
    ],
  ].entries()) {
    await hub.evaluate(tab, `${code}`);
    const { id, savePath } = (await downloadsIn('awaiting_approval', index + 1)).at(-1)!;
    assert.equal(filesIn(folder).length, index);
    await page.native('resolveWebviewDownload', id, true);
    assert.equal((await downloadsIn('completed', index + 1)).at(-1)?.id, id);
    assert.equal(readFileSync(savePath, 'utf8'), text);
  }
});

test('an agent whose download folder is a link downloads nothing', async () => {
  const before = filesIn(userFolder());
  const chat = join(hub.userData, 'brain', 'swapped');
  const tab = await openTab('swapped', join(chat, 'scratch'));
  // The link stands in for the chat folder, one level above the download folder. `scratch` exists
  // behind it, so the path leads to a real folder elsewhere and a missing folder can't be what
  // stops the download.
  mkdirSync(join(hub.userData, 'elsewhere', 'scratch'), { recursive: true });
  symlinkSync(join(hub.userData, 'elsewhere'), chat);
  await visit('swapped', '/report.pdf');
  await downloadIn('cancelled');

  // Now the tab has no folder but is still under an agent's control. Its download must be
  // cancelled too, and not fall back to the user's folder.
  await page.native('setWebviewDownloadDirectory', tab, null);
  await page.native('setWebviewAgentControlled', tab, true);
  await visit('swapped', '/report.pdf');
  await downloadsIn('cancelled', 2);
  assert.deepEqual(filesIn(join(chat, 'scratch')), []);
  assert.deepEqual(filesIn(userFolder()), before);
});
