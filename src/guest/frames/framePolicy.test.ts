import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ACCESS_PROXY_REDIRECT_HOST, SIGN_IN_HOST } from '../../util/services.ts';
import {
  extractFrameOrigin,
  isProtectedIdpFrameUrl,
  normalizeExpectedOrigin,
  parseFrameBridgeOptions,
  redactFrameUrl,
} from './framePolicy.ts';
import { composeFrameViewportRect, isValidDomPath } from './ownerGeometry.ts';

const PROXY = `https://${ACCESS_PROXY_REDIRECT_HOST}/corvell/pen`;
const via = (depth: number, url: string): string =>
  depth === 0 ? url : `${PROXY}?url=${encodeURIComponent(via(depth - 1, url))}`;

test('a sign-in page is known by its host, behind the access proxy too', () => {
  const cases: [url: string, isProtected: boolean][] = [
    [`https://www.${SIGN_IN_HOST}./x`, true],
    [`https://x.${SIGN_IN_HOST}`, true],
    [`blob:https://${SIGN_IN_HOST}/1`, true],
    [`about:blank#https://${SIGN_IN_HOST}`, false],
    ['https://me.okta.com/', true],
    ['https://okta.com/', false],
    ['https://x.help.okta.com/', false],
    ['null', false],
    [via(1, 'https://a.test/'), false],
    [via(7, `https://${SIGN_IN_HOST}/`), true],
    [via(8, `https://${SIGN_IN_HOST}/`), false],
    [PROXY, true],
    [`${PROXY}?url=/relative`, true],
    [`https://${ACCESS_PROXY_REDIRECT_HOST}/other?url=https://a.test/`, true],
  ];
  for (const [url, isProtected] of cases)
    assert.equal(isProtectedIdpFrameUrl(url), isProtected, url);
});

test('an opaque frame has no origin, whatever its address is', () => {
  assert.equal(extractFrameOrigin('://', 'https://a.test/'), '');
  assert.equal(extractFrameOrigin('', 'blob:https://A.test:8443/1'), 'https://a.test:8443');
});

test('frame addresses are reported without credentials, query and fragment', () => {
  const cases: [url: string, told: string][] = [
    ['https://me:pass@a.test:8443/pay?card=1#x', 'https://a.test:8443/pay'],
    ['about:srcdoc?x', 'about:srcdoc'],
    ['blob:https://a.test/1', 'blob:https://a.test'],
    ['blob:null/1', 'blob:'],
    ['data:text/html,secret', 'data:'],
    ['nonsense', ''],
  ];
  for (const [url, told] of cases) assert.equal(redactFrameUrl(url), told, url);
});

test('arguments of the Hub page are normalised or refused', () => {
  assert.equal(normalizeExpectedOrigin(' HTTPS://A.test// '), 'https://a.test');
  assert.equal(normalizeExpectedOrigin('  '), undefined);
  assert.throws(() => normalizeExpectedOrigin(5), { message: 'expectedOrigin must be a string' });
  assert.equal(parseFrameBridgeOptions({ pdfViewerUnmask: true }), true);
  const others = [null, [], { pdfViewerUnmask: 'true' }, Object.create({ pdfViewerUnmask: true })];
  for (const options of others) assert.equal(parseFrameBridgeOptions(options), false);
  const steps = (count: number) => Array(count).fill({ kind: 'child', index: 1e9 });
  for (const path of [steps(512), [{ kind: 'shadow', more: 1 }]]) assert.ok(isValidDomPath(path));
  for (const path of [[], steps(513), [{ kind: 'child', index: 1.5 }], [null], 'frame']) {
    assert.ok(!isValidDomPath(path));
  }
});

test('a frame counts as visible only within the frame around it', () => {
  const scope = { x: 10, y: 20, width: 100, height: 50, visible: true };
  const compose = (x: number, width: number, outer = scope) =>
    composeFrameViewportRect(outer, { x, y: 0, width, height: 10, visible: true });
  assert.deepEqual(compose(99, 30), { x: 109, y: 20, width: 30, height: 10, visible: true });
  for (const [x, width] of [
    [100, 30],
    [-30, 30],
    [0, 0.5],
  ] as const) {
    assert.equal(compose(x, width).visible, false, `${x}`);
  }
  assert.equal(compose(0, 30, { ...scope, visible: false }).visible, false);
});
