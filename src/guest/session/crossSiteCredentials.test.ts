/*
 * Checks, with plain objects in place of Electron's frames and pages, which requests and responses
 * lose their credentials. `frameAt` builds a chain of nested frames, `request` puts it into the
 * details of a request from a page that an agent owns, and `isSignedIn` tells whether the cookie
 * survives the rewrite. The ownership predicate is registered once for the whole module, so a case
 * that no agent owns has to bring another `webContentsId`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WebContents, WebFrameMain } from 'electron';
import { registerGuestAgentOwnershipPredicate } from '../agentControl.ts';
import {
  type RequestDetails,
  stripCrossSiteSubframeRequestCredentials,
  stripCrossSiteSubframeResponseCookies,
} from './crossSiteCredentials.ts';

const OWNED = 7;
registerGuestAgentOwnershipPredicate((id) => id === OWNED);

const TOP = 'https://top.test/page';
const SAME = 'https://same.top.test/frame';
const FOREIGN = 'https://foreign.test/frame';

/** The innermost of nested frames. One without an origin is blank or sandboxed. */
function frameAt(...urls: string[]): WebFrameMain {
  let frame: Partial<WebFrameMain> | null = null;
  for (const url of urls) {
    // An address that doesn't parse, such as '', has no origin to read, while `about:` and `data:`
    // addresses have an opaque one that reads 'null'. All of them get 'null' here, which makes
    // `documentUrlOf` look at the address instead.
    const origin: string = URL.parse(url)?.origin ?? 'null';
    const parent = frame as WebFrameMain | null;
    const inner: { -readonly [K in keyof WebFrameMain]?: WebFrameMain[K] } = {
      url,
      origin,
      parent,
    };
    // The outermost frame is its own top and each inner one takes over its parent's, so `topUrlOf`
    // finds the page from any depth.
    inner.top = parent?.top ?? (inner as WebFrameMain);
    frame = inner;
  }
  return frame as WebFrameMain;
}

/**
 * The given details are spread last, so that an explicit `webContentsId: undefined` replaces the
 * owned id.
 */
const request = (details: Partial<RequestDetails>): RequestDetails => ({
  url: SAME,
  resourceType: 'image',
  referrer: '',
  webContentsId: OWNED,
  frame: null,
  ...details,
});

const isSignedIn = (details: RequestDetails) =>
  'Cookie' in stripCrossSiteSubframeRequestCredentials(details, { Cookie: 'user=1' });

test('frames of other sites in an agent’s page are signed out, with all frames inside them', () => {
  const page = { isDestroyed: () => false, getURL: () => TOP } as WebContents;
  // It has no `top`, so the first read that throws is that of `parent` in the walk through the
  // frames. The policy catches this and withholds the cookie.
  const gone = {
    get parent(): never {
      throw new Error('Render frame was disposed');
    },
  } as unknown as WebFrameMain;
  // Frames are walked from the inside out. With TOP, FOREIGN, SAME the innermost passes as the
  // page's own site, then its parent FOREIGN turns the request into a foreign one.
  const cases: [what: string, signedIn: boolean, details: Partial<RequestDetails>][] = [
    ['the page', true, { url: FOREIGN, resourceType: 'mainFrame', frame: frameAt(TOP) }],
    ['its foreign image', true, { url: FOREIGN, frame: frameAt(TOP) }],
    ['its frame', true, { resourceType: 'subFrame', frame: frameAt(TOP, 'about:blank') }],
    ['an image in that', true, { frame: frameAt(TOP, SAME) }],
    ['a foreign frame', false, { url: FOREIGN, resourceType: 'subFrame', frame: frameAt(TOP, '') }],
    ['a foreign object', false, { url: FOREIGN, resourceType: 'object', frame: frameAt(TOP) }],
    ['an image in a foreign frame', false, { frame: frameAt(TOP, FOREIGN) }],
    ['a frame of ours in a foreign one', false, { frame: frameAt(TOP, FOREIGN, SAME) }],
    ['a blank frame in ours', true, { frame: frameAt(TOP, SAME, 'About:Blank#x') }],
    ['a blank frame in a foreign one', false, { frame: frameAt(TOP, FOREIGN, 'about:srcdoc') }],
    ['a frame made of data', false, { frame: frameAt(TOP, 'data:text/html,x') }],
    ['a worker of ours', true, { url: FOREIGN, referrer: TOP, webContents: page }],
    ['a worker of theirs', false, { url: FOREIGN, referrer: FOREIGN, webContents: page }],
    ['a worker of an unknown page', false, { url: FOREIGN, webContents: page }],
    ['a worker that asks our site', true, { referrer: FOREIGN, webContents: page }],
    ['a frame of an unknown page', false, { frame: frameAt('', SAME) }],
    ['a frame that is gone', false, { frame: gone }],
    [
      'a frame of a page that no agent owns',
      true,
      { frame: frameAt(TOP, FOREIGN), webContentsId: 8 },
    ],
    [
      'a frame of a page without an id',
      true,
      { frame: frameAt(TOP, FOREIGN), webContentsId: undefined },
    ],
  ];
  for (const [what, signedIn, details] of cases) {
    assert.equal(isSignedIn(request(details)), signedIn, what);
  }
});

test('only cookies and authorisation are withheld, whatever the case of their headers', () => {
  const foreign = request({ frame: frameAt(TOP, FOREIGN) });
  const own = request({ frame: frameAt(TOP) });
  const sent = { COOKIE: 'a', authorization: 'b', 'User-Agent': 'c', 'Proxy-Authorization': 'd' };
  assert.deepEqual(stripCrossSiteSubframeRequestCredentials(foreign, sent), {
    'User-Agent': 'c',
    'Proxy-Authorization': 'd',
  });
  // Both cookies go with their one header. The result is undefined where nothing has to change:
  // when a foreign response sets no cookie, and when the request isn't foreign.
  const received = { 'SET-cookie': ['a', 'b'], etag: ['c'] };
  assert.deepEqual(stripCrossSiteSubframeResponseCookies(foreign, received), { etag: ['c'] });
  assert.equal(stripCrossSiteSubframeResponseCookies(foreign, { etag: ['c'] }), undefined);
  assert.equal(stripCrossSiteSubframeResponseCookies(own, received), undefined);
});
