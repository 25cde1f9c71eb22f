import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { after, before, test } from 'node:test';
import { runInNewContext } from 'node:vm';
import { type WebContents, WebContentsView } from 'electron';
import { playAllHosts } from '../../../test/allHosts.ts';
import { startShell } from '../../../test/shell.ts';
import { until } from '../../../test/until.ts';
import { SIGN_IN_HOST } from '../../util/services.ts';
import type { GuestFrameEntry } from './frameListing.ts';
import { buildFrameGuardPrelude } from './framePolicy.ts';
import { GuestFrameBridgeController } from './guestFrameBridge.ts';
import type { DomPath } from './ownerGeometry.ts';

const SIGN_IN = `http://${SIGN_IN_HOST}`;

const PDF = `%PDF-1.1
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 99 99]>>endobj
trailer<</Root 1 0 R>>
%%EOF`;

/** The pages of all hosts, by host and path. */
const pages: Record<string, string> = {};
const server = createServer(({ url = '', headers }, response) => {
  if (url.endsWith('.pdf')) {
    response.setHeader('content-type', 'application/pdf').end(PDF);
    return;
  }
  response.setHeader('content-type', 'text/html');
  const page = pages[`${headers.host}${url.split('?')[0]}`] ?? '';
  response.end(`<!doctype html><style>body { margin: 0 } iframe { border: 0 }</style>${page}`);
});
const frame = (src: string, style = '') =>
  `<iframe src="${src}" style="position: absolute; ${style}"></iframe>`;

let stop: () => Promise<void>;
let hosts: Awaited<ReturnType<typeof playAllHosts>>;
before(async () => {
  ({ stop } = await startShell());
  hosts = await playAllHosts(server);
});
after(async () => {
  hosts.close();
  await stop();
});

async function openGuest(url: string): Promise<WebContents> {
  const guest = new WebContentsView({ webPreferences: { partition: 'frames' } }).webContents;
  await hosts.lead(guest.session);
  await guest.loadURL(url);
  return guest;
}

/** On a busy machine a frame may take longer to answer than the application usually waits. */
const bridge = new GuestFrameBridgeController({ answerLimitMs: 60_000 });
/** For frames that never answer. */
const hasty = new GuestFrameBridgeController({ evaluationTimeoutMs: 1_000 });
const framesOf = async (guest: WebContents) =>
  (await bridge.listFrames(guest)).frames.sort((a, b) => a.url.localeCompare(b.url));

/** Code that follows a path from the document down, as the agent's code does. */
const follow = (path: DomPath | undefined) => `{
  let node = document;
  for (const { kind, index } of ${JSON.stringify(path)}) {
    node = { child: node.childNodes[index], shadow: node.shadowRoot, frame: node.contentDocument }[kind];
  }
  node.src;
}`;

test('frames of other sites are listed with their parents and positions', async (t) => {
  pages['a.test/'] = `text
    ${frame('http://b.test/?secret=1', 'left: 20px; top: 10px; width: 600px; height: 400px')}`;
  pages['b.test/'] = frame('/inner', 'left: 30px; top: 5px; width: 500px');
  pages['b.test/inner'] = `<p></p>${frame('http://c.test/#x', 'left: 7px; top: 3px')}
    ${frame(`${SIGN_IN}/form?x=1`, 'left: 500px; top: 0')}`;
  pages[`${SIGN_IN_HOST}/form`] = frame('http://d.test/');
  const guest = await openGuest('http://a.test/');
  t.after(() => guest.close());

  const { mainFrameId, mainUrl, mainOrigin } = await bridge.listFrames(guest);
  assert.deepEqual([mainUrl, mainOrigin], ['http://a.test/', 'http://a.test']);
  const frames = await framesOf(guest);
  assert.deepEqual(
    frames.map(({ url, origin, isProtectedIdp, viewportRect }) => [
      ...[url, origin, isProtectedIdp],
      Object.values(viewportRect!),
    ]),
    [
      [SIGN_IN, SIGN_IN, true, [550, 15, 300, 150, false]],
      ['http://b.test/', 'http://b.test', false, [20, 10, 600, 400, true]],
      ['http://c.test/', 'http://c.test', false, [57, 18, 300, 150, true]],
    ],
  );
  const [signIn, outer, inner] = frames as [GuestFrameEntry, GuestFrameEntry, GuestFrameEntry];
  assert.equal(outer.parentFrameId, mainFrameId);
  assert.equal(inner.parentFrameId, signIn.parentFrameId);
  const run = (frameId: string, code: string) =>
    bridge.executeInFrameIsolatedWorld(guest, frameId, code);
  assert.equal(await run(inner.parentFrameId, 'location.href'), 'http://b.test/inner');
  const owners: [frame: GuestFrameEntry, source: string][] = [
    [signIn, `${SIGN_IN}/form?x=1`],
    [outer, 'http://b.test/?secret=1'],
    [inner, 'http://c.test/#x'],
  ];
  for (const [{ ownerContextFrameId, ownerDomPath }, source] of owners) {
    assert.equal(await run(ownerContextFrameId || mainFrameId, follow(ownerDomPath)), source);
  }
});

test('long names and addresses of frames reach the Hub page cut', async (t) => {
  const long = 'x'.repeat(5_000);
  pages['a.test/long'] = `<iframe src="http://b.test/${long}" name="${long}"></iframe>`;
  const guest = await openGuest('http://a.test/long');
  t.after(() => guest.close());
  const [{ url, name } = assert.fail()] = await framesOf(guest);
  assert.deepEqual([url.length, name.length], [1_024, 1_024]);
});

test('a frame has the origin that its own scripts see', async (t) => {
  pages['a.test/origins'] = `<iframe sandbox="allow-scripts" src="/sandboxed"></iframe>
    <iframe id="blank"></iframe><iframe srcdoc="<iframe src='http://b.test/'></iframe>"></iframe>`;
  pages['a.test/sandboxed'] = frame('/within');
  pages['b.test/'] = '';
  const guest = await openGuest('http://a.test/origins');
  t.after(() => guest.close());
  const frames = await framesOf(guest);
  assert.deepEqual(
    frames.map(({ url, origin }) => [url, origin]),
    [
      ['http://a.test/sandboxed', 'null'],
      ['http://a.test/within', 'null'],
      ['http://b.test/', 'http://b.test'],
    ],
  );
  for (const { frameId, origin } of frames) {
    const seen = await bridge.executeInFrameIsolatedWorld(guest, frameId, 'origin', origin);
    assert.equal(seen, origin);
  }
});

test('a frame counts as visible as long as the page shows any of it', async (t) => {
  const at = (style: string) => frame('http://b.test/small', `width: 50px; height: 40px; ${style}`);
  const box = (style: string, inside: string) =>
    `<div style="position: relative; width: 100px; height: 42px; ${style}">${inside}</div>`;
  const clipped = 'overflow: hidden';
  const cases: [name: string, html: string, visible: boolean][] = [
    ['partly cut off', box(clipped, at('left: 90px')), true],
    ['cut off', box(clipped, at('left: 100px')), false],
    ['cut off at the left', box(clipped, at('left: -50px')), false],
    ['scrolled away', box(clipped, `<p style="height: 90px"></p>${at('position: static')}`), false],
    ['free on one axis', box('overflow: visible clip', at('left: 100px')), true],
    ['fixed', box(clipped, at('position: fixed; left: 500px; top: 0')), true],
    [
      'out of a box',
      `<div style="position: relative">${box(`position: static; ${clipped}`, at('left: 200px; top: 0'))}</div>`,
      true,
    ],
    ['out of the page', at('left: 0; top: -40px'), false],
    ['moved', box('transform: translate(3px, 4px); translate: 1px; rotate: 0deg', at('')), true],
    ['turned', box('rotate: 5deg', at('')), false],
    ['stretched', box('transform: scale(1.5)', at('')), false],
    ['hidden', box('visibility: hidden', at('')), false],
    ['not there', box('display: none', at('')), false],
    [
      'in a shadow',
      `<div id="host"><template shadowrootmode="open"><p></p>${at('border: 0')}</template></div>`,
      true,
    ],
    ['within borders', at('border: 2px solid; padding: 1px 3px'), true],
  ];
  pages['a.test/places'] = cases
    .map(([name, html]) => html.replace('<iframe', `<iframe name="${name}"`))
    .join('');
  const guest = await openGuest('http://a.test/places');
  t.after(() => guest.close());
  const frames = new Map((await framesOf(guest)).map((each) => [each.name, each.viewportRect!]));
  assert.deepEqual(
    cases.map(([name]) => [name, frames.get(name)?.visible]),
    cases.map(([name, , visible]) => [name, visible]),
  );

  // Compares the positions with those that Chromium observes. It also counts these three as visible.
  const laidOut = ['turned', 'stretched', 'hidden'];
  const places: [name: string, isSeen: boolean, x: number, y: number][] =
    await guest.executeJavaScript(`new Promise((resolve) => {
      const observer = new IntersectionObserver((entries) => resolve(entries.map((entry) => {
        const { x, y } = entry.boundingClientRect;
        return [entry.target.name, entry.intersectionRatio > 0, x, y];
      })));
      const shadow = document.querySelector('#host').shadowRoot;
      for (const root of [document, shadow]) root.querySelectorAll('iframe').forEach((each) => observer.observe(each));
    })`);
  assert.equal(places.length, cases.length);
  for (const [name, isSeen, x, y] of places) {
    const rect = frames.get(name)!;
    assert.equal(isSeen, rect.visible || laidOut.includes(name), name);
    const [left, top] = name === 'within borders' ? [5, 3] : [0, 0];
    assert.deepEqual([rect.x, rect.y], [x + left, y + top], name);
  }
});

test("an agent's code runs only in the frame that it is meant for", async (t) => {
  pages['a.test/run'] = frame('http://b.test/run') + frame(`${SIGN_IN}/`);
  pages['b.test/run'] = frame('http://c.test/');
  const guest = await openGuest('http://a.test/run');
  t.after(() => guest.close());
  const frames = await framesOf(guest);
  const [signIn, outer, inner] = frames.map(({ frameId }) => frameId);
  const run = (frameId: string | undefined, code: string, origin?: string) =>
    bridge.executeInFrameIsolatedWorld(guest, frameId, code, origin);

  assert.deepEqual(await run(inner, '({ at: location.host })', ' HTTP://c.test/ '), {
    at: 'c.test',
  });
  assert.equal(await run(inner, 'globalThis.kept = 1; Promise.resolve(kept)'), 1);
  assert.equal(await run(inner, 'const later = 2; kept + later'), 3);
  assert.equal(await run(inner, 'var nothing = 1'), undefined);
  const cases: [
    frameId: string | undefined,
    code: string,
    origin: string | undefined,
    error: RegExp,
  ][] = [
    [inner, '1', 'http://b.test', /^FRAME_ORIGIN_CHANGED: Frame origin no longer matches/],
    [signIn, '1', undefined, /^IDP_BLOCKED: Protected Identity Provider frame$/],
    ['gone', '1', undefined, /^FRAME_NOT_FOUND: Subframe gone is detached$/],
    [outer, 'throw new Error("cannot find context")', undefined, /^Error: cannot find context/],
    [outer, 'throw 5', undefined, /^5$/],
  ];
  for (const [frameId, code, origin, message] of cases) {
    await assert.rejects(run(frameId, code, origin), { message }, code);
  }
  const waiting = hasty.executeInFrameIsolatedWorld(guest, outer, 'new Promise(() => {})');
  const message = /^FRAME_EVAL_TIMEOUT: Frame \w+ did not finish within 1000ms$/;
  await assert.rejects(waiting, { message });

  // Code that reloads its own document has acted, and must not run again.
  const count = 'sessionStorage.count = 1 + Number(sessionStorage.count ?? 0)';
  await assert.rejects(run(outer, `${count}; location.reload(); new Promise(() => {})`));
  assert.equal(await run(outer, 'sessionStorage.count'), '1');

  await guest.loadURL(`${SIGN_IN}/`);
  const blocked = { message: 'IDP_BLOCKED: Guest unavailable or on protected IdP' };
  await assert.rejects(run(inner, '1'), blocked);
  assert.equal((await bridge.listFrames(guest)).mainFrameId, '');
  await guest.loadURL('http://a.test/run');
  guest.forcefullyCrashRenderer();
  await once(guest, 'render-process-gone');
  assert.equal((await bridge.listFrames(guest)).mainFrameId, '');
});

test('a frame that hangs delays neither other frames nor its own calls for good', async (t) => {
  pages['stuck.test/busy'] = frame('http://busy.test/busy') + frame('http://c.test/');
  pages['busy.test/busy'] = frame('http://d.test/');
  const guest = await openGuest('http://stuck.test/busy');
  t.after(() => guest.close());
  const [stuck, free] = await framesOf(guest);
  const run = (frameId: string | undefined, code: string) =>
    hasty.executeInFrameIsolatedWorld(guest, frameId, code);
  const timeout = { message: /^FRAME_EVAL_TIMEOUT/ };
  await assert.rejects(run(stuck?.frameId, 'for (;;);'), timeout);
  // On a busy machine the frame begins to hang only later.
  await until('a list of the other frame only', async () => {
    const { frames } = await new GuestFrameBridgeController().listFrames(guest);
    return frames.map(({ url }) => url).join() === 'http://c.test/';
  });

  void guest.executeJavaScript('for (;;);').catch(() => {});
  assert.deepEqual((await hasty.listFrames(guest)).frames, []);
  await assert.rejects(run(free?.frameId, '1'), timeout);
});

test("an agent's code doesn't run in a frame that has just navigated", async (t) => {
  pages['a.test/run'] = frame('http://x.b.test/');
  const guest = await openGuest('http://a.test/run');
  t.after(() => guest.close());
  const [before] = await framesOf(guest);
  const { debugger: connection } = guest;
  const send = connection.sendCommand.bind(connection);
  t.mock.method(connection, 'sendCommand', async (method: string, ...rest: [object, string]) => {
    if (method === 'Page.createIsolatedWorld') {
      // A page on a neighbouring subdomain: Chromium keeps the renderer process and the frame's id.
      await guest.executeJavaScript(`new Promise((resolve) => {
        const frame = document.querySelector('iframe');
        frame.onload = () => resolve(1);
        frame.src = 'http://y.b.test/';
      })`);
    }
    return send(method, ...rest);
  });
  const code = 'globalThis.acted = true';
  await assert.rejects(
    bridge.executeInFrameIsolatedWorld(guest, before?.frameId, code, before?.origin),
    { message: /^FRAME_ORIGIN_CHANGED/ },
  );
});

test("an agent's code for the page never runs in a frame that got the same context id", async (t) => {
  pages['a.test/one'] = '';
  pages['b.test/one'] = frame('/inner').repeat(20);
  pages['b.test/inner'] = '<script>var isFrames = true</script>';
  const guest = await openGuest('http://a.test/one');
  t.after(() => guest.close());
  const { mainFrameId } = await bridge.listFrames(guest);
  const run = (code: string) => bridge.executeInFrameIsolatedWorld(guest, mainFrameId, code);
  await run('1');
  // Each renderer process numbers its worlds anew, so a frame's world now has the number of the page's old one.
  await guest.loadURL('http://b.test/one');
  const WHERE = '[location.pathname, typeof isFrames]';
  assert.deepEqual(await run(WHERE), ['/one', 'undefined']);

  // The page navigates after all checks have passed.
  await guest.loadURL('http://a.test/one');
  await run('1');
  const { debugger: connection } = guest;
  const send = connection.sendCommand.bind(connection);
  let hasMoved = false;
  const move = async (method: string, params: { expression?: string }, ...rest: [string]) => {
    if (!hasMoved && params?.expression?.endsWith(WHERE)) {
      hasMoved = true;
      await guest.loadURL('http://b.test/one');
    }
    return send(method, params, ...rest);
  };
  t.mock.method(connection, 'sendCommand', move);
  assert.deepEqual(await run(WHERE), ['/one', 'undefined']);
  assert.equal(hasMoved, true);
});

test("the guard before an agent's code stops it in sign-in pages", () => {
  const run = (origin: string) =>
    runInNewContext(`${buildFrameGuardPrelude(undefined)}(1 + 1)`, { origin });
  assert.equal(run('https://a.test'), 2);
  assert.equal(run('null'), 2);
  assert.throws(() => run(`https://www.${SIGN_IN_HOST}:8443`), {
    message: 'IDP_BLOCKED: Protected Identity Provider frame',
  });
});

test("Chromium's PDF viewer is left out of the listing for callers that unmask it", async (t) => {
  pages['a.test/pdf'] = frame('http://b.test/1.pdf');
  const guest = await openGuest('http://a.test/pdf');
  t.after(() => guest.close());
  const { frameId } = await until('the viewer', async () =>
    (await framesOf(guest)).find(({ url }) => url === 'chrome-extension:'),
  );
  const unmasked = { pdfViewerUnmask: true };
  const { frames } = await bridge.listFrames(guest, unmasked);
  assert.deepEqual(
    frames.map(({ url, origin }) => [url, origin]),
    [['http://b.test/1.pdf', 'http://b.test']],
  );
  const run = (options?: object) =>
    bridge.executeInFrameIsolatedWorld(guest, frameId, 'location.protocol', undefined, options);
  assert.equal(await run(), 'chrome-extension:');
  await assert.rejects(run(unmasked), {
    message: 'ERR_DISALLOWED_URL: Cannot execute in chrome-extension: frame',
  });
});
