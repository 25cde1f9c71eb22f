/*
 * Runs the checks of tab keys, ids, SDPs, ICE servers and web addresses on values at and beyond
 * their limits, and tests how an answer is stripped of local addresses. Most tests hold a list of
 * good values and one of bad values, and several pass the value as the assertion's message, so
 * that a failure names it. The tests don't depend on each other's order; the SDP test builds its
 * input with the digest and offer helpers above it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { create } from '@bufbuild/protobuf';
import { BrowserViewerIceServerSchema } from '../../actuator/proto/gen/browser_viewer_pb.js';
import { sanitizeAnswerSdp } from '../capture/answerSdp.ts';
import { isValidControlToken, isValidRootConversationId, parseConversationTabKey } from './ids.ts';
import { validateBrowserViewerNavigateUrl } from './navigateUrl.ts';
import { validateBrowserViewerIceServers, validateBrowserViewerSdp } from './offerChecks.ts';

test("a tab's key holds its conversation and its own id", () => {
  // A refused key gives an empty list, so good and bad keys can be compared in the same way.
  const parse = (key: string) => Object.values(parseConversationTabKey(key) ?? {});
  assert.deepEqual(parse('builtin-browser:root:a:b'), ['root', 'a:b']);
  const bad = [
    'browser:root:a',
    'builtin-browser::a',
    'builtin-browser:root:',
    'builtin-browser:root',
  ];
  for (const key of [...bad, 'builtin-browser:Home:a', 'builtin-browser:root:a b']) {
    assert.deepEqual(parse(key), [], key);
  }
  // 'é' takes two bytes in UTF-8: 128 of them make 256 bytes and pass, 129 make 258 and fail,
  // though both have fewer than 256 UTF-16 units.
  const ids = ['é'.repeat(128), 'é'.repeat(129), 'a:b', 'a b', 'a\x85', '\ud800', '', 7];
  assert.deepEqual(ids.map(isValidRootConversationId), [true, ...Array(7).fill(false)]);
  assert.deepEqual(['0'.repeat(32), '0'.repeat(31)].map(isValidControlToken), [true, false]);
});

/**
 * 31 pairs with colons and a last one make the 32 bytes of a SHA-256 digest. The mixed case shows
 * that digests are compared without regard to it.
 */
const digest = `${'aB:'.repeat(31)}cd`;
const offer = (...lines: string[]) =>
  ['v=0', `a=fingerprint:sha-256 ${digest}`, 'a=candidate:1', ...lines].join('\r\n');

test('a valid SDP has one fingerprint and, in an offer, a candidate', () => {
  const good = [
    offer(),
    offer().replaceAll('\r', ''),
    offer(`a=fingerprint:SHA-256 ${digest.toLowerCase()}`),
  ];
  // A lone CR doesn't end a line, so it stays in the text as a control character. 'a=Fingerprint'
  // is found regardless of case but then fails the exact prefix, so it can't slip by as an unknown
  // line.
  const bad = [
    '',
    offer('a\tb'),
    offer('a\rb'),
    offer('\0'),
    offer('\ud800'),
    ` ${offer()}`,
    offer(`a=fingerprint:sha-256 ${digest.replace('cd', 'ce')}`),
    offer(`a=fingerprint:sha-512 ${digest}`),
    offer(`a=Fingerprint:sha-256 ${digest}`),
    offer('x'.repeat(65_536)),
    'v=0\r\na=candidate:1',
  ];
  for (const sdp of good) assert.ok(validateBrowserViewerSdp(sdp), sdp);
  for (const sdp of bad) assert.ok(!validateBrowserViewerSdp(sdp), sdp);
  // With nothing after the colon the line doesn't count as a candidate, so the SDP passes only
  // where none is needed.
  const answer = offer().replace('a=candidate:1', 'a=candidate:');
  assert.deepEqual(
    [true, false].map((needs) => validateBrowserViewerSdp(answer, needs)),
    [false, true],
  );
});

test('one invalid ICE server makes the whole list invalid', () => {
  const check = (...servers: object[]) =>
    validateBrowserViewerIceServers(
      servers.map((each) => create(BrowserViewerIceServerSchema, each)),
    );
  const [username, credential] = ['me', 'secret'];
  // The entry with only a STUN address loses its credentials; a single TURN address, in either
  // case, keeps them for the entry.
  assert.deepEqual(
    check(
      { urls: ['stun:a'], username, credential },
      { urls: ['stun:a', 'TURNS:b'], username, credential },
    ),
    [{ urls: ['stun:a'] }, { urls: ['stun:a', 'TURNS:b'], username, credential }],
  );
  assert.deepEqual(check(), []);
  const good = { urls: ['stun:a'] };
  const bad = [{}, { urls: ['http://a'] }, { urls: ['stun:'] }, { urls: ['turn:a b'] }];
  // Each limit is exceeded by one: 9 addresses for 8, 513 bytes for 512 and, below, 17 servers for
  // 16.
  const long = [{ urls: Array(9).fill('stun:a') }, { ...good, credential: 'a'.repeat(513) }];
  for (const each of [...bad, ...long]) assert.equal(check(good, each), undefined);
  assert.equal(check(...Array(17).fill(good)), undefined);
});

test("an answer doesn't contain this machine's address in its network", () => {
  const candidate = (address: string, type: string, more = '') =>
    `a=candidate:1 1 udp 2 ${address} 9 typ ${type}${more}`;
  const [lan, name, loopback] = ['192.168.1.5', 'x.local', '127.0.0.1'].map((address) =>
    candidate(address, 'host'),
  ) as [string, string, string];
  const outside = candidate('9.9.9.9', 'srflx', ' raddr 192.168.1.5 rport 9 x 1');
  // The malformed candidate must vanish, and the empty last item keeps the final line break.
  const answer = ['v=0', 'c=IN IP4 192.168.1.5', lan, name, loopback, outside, 'a=candidate:x', ''];
  const first = ['v=0', 'c=IN IP4 0.0.0.0', name];
  const last = [candidate('9.9.9.9', 'srflx', ' raddr 0.0.0.0 rport 0 x 1'), ''];
  const sanitize = (from: string) => sanitizeAnswerSdp(answer.join('\r\n'), from);
  assert.equal(sanitize(lan), [...first, ...last].join('\r\n'));
  // The loopback candidate survives only when the second argument has a loopback candidate itself,
  // here in IPv6.
  assert.equal(sanitize(candidate('::1', 'host')), [...first, loopback, ...last].join('\r\n'));
  // Losing all candidates is an error, but an answer that had none to begin with comes back
  // unchanged, LF included.
  assert.throws(() => sanitizeAnswerSdp(lan, lan), /^Error: No usable ICE candidates in answer$/);
  assert.equal(sanitizeAnswerSdp('v=0\ns=-', lan), 'v=0\ns=-');
});

test('viewers can open only web addresses that every program reads the same way', () => {
  const good = [
    'http://127.0.0.1:3000/a',
    'HTTPS://192.168.1.1',
    'https://a.test?\\@',
    'http://[::1]/',
  ];
  const bad = [
    'about:blank',
    'file:///a',
    'javascript:alert(1)',
    'http:/a.test',
    'http:///a.test',
    'a.test',
    ' http://a.test',
    'http://a.test\n',
    'http://a\u0085.test',
    'http://me@a.test',
    'http://@a.test/',
    'http://a.test\\b',
    'http://a..test',
    'http://.a.test',
    `http://a.test/${'a'.repeat(8192)}`,
    'http://169.254.1.1',
    'http://METADATA./',
    'http://x.instance-data/',
    'http://192.0.192',
    'http://0xc00000c0',
    'http://[::192.0.0.192]',
    'http://[::ffff:192.0.0.192]',
  ];
  for (const url of good) assert.ok(validateBrowserViewerNavigateUrl(url), url);
  for (const url of bad) assert.ok(!validateBrowserViewerNavigateUrl(url), url);
});
