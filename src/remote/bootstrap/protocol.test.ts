import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseBootstrapLine } from './protocol.ts';

const MARKER = '0123456789abcdef01234567';
const RECORD = {
  pid: 77,
  httpsPort: 40001,
  httpPort: 0,
  lspPort: 0,
  lsVersion: '2.1',
  csrfToken: 'secret',
};
const ready = (record: unknown) => `READY ${JSON.stringify(record)}`;
const unknown = (message: string) => ({ type: 'error', code: 'UNKNOWN', message });
const otherHost = (pid: unknown, host = 'a', rest = '') =>
  `OTHER_HOST live ${pid} ${host} b${rest}`;

const LINES: [text: string, event: unknown][] = [
  ['STATUS checking\r\n', { type: 'status', text: 'checking' }],
  ['STATUS', { type: 'status', text: '' }],
  [' STATUS checking', null],
  ['status checking', null],
  ['NEED_UPLOAD x64 no curl\rhere', { type: 'needUpload', arch: 'x64', reason: 'no curl\rhere' }],
  ['NEED_UPLOAD arm64 ', { type: 'needUpload', arch: 'arm64', reason: '' }],
  ['NEED_UPLOAD x64', null],
  ['NEED_UPLOAD i686 why', null],
  ['FEATURES other ui-bootstrap', { type: 'features', features: ['ui-bootstrap'] }],
  ['FEATURES ', { type: 'features', features: [] }],
  ['OPEN_URL https://a.example/?b', { type: 'openUrl', url: 'https://a.example/?b' }],
  ['OPEN_URL ', null],
  ['OPEN_URL https://a.example/ b', null],
  ['SERVER_GONE ', { type: 'serverGone' }],
  [
    'OTHER_HOST unknown 2147483647 node-1 node-2',
    {
      type: 'otherHost',
      otherHost: { state: 'unknown', pid: 2147483647, host: 'node-1', here: 'node-2' },
    },
  ],
  [otherHost(2147483648), null],
  [otherHost('07'), null],
  [otherHost(7, 'a'.repeat(256)), null],
  [otherHost(7, 'a', ' c'), null],
  ['OTHER_HOST stale 7 a b', null],
  [
    'ERROR code=LS_STOPPED no server is running',
    { type: 'error', code: 'LS_STOPPED', message: 'no server is running' },
  ],
  ['ERROR code=INSTALL_FAILED', { type: 'error', code: 'INSTALL_FAILED', message: '' }],
  ['ERROR code=NEW some text', unknown('NEW: some text')],
  ['ERROR code=NEW', unknown('NEW')],
  ['ERROR it broke', unknown('it broke')],
  [
    ready({ extra: 1, ...RECORD, credentialImportToken: 'x'.repeat(16) }),
    { type: 'ready', discovery: { ...RECORD, credentialImportToken: 'x'.repeat(16) } },
  ],
  [ready({ ...RECORD, credentialImportToken: 'short' }), { type: 'ready', discovery: RECORD }],
  [ready({ ...RECORD, pid: '77', csrfToken: '' }), unknown('READY: invalid pid, csrfToken')],
  [ready({ ...RECORD, csrfToken: 'a\n[SSH] b' }), unknown('READY: invalid csrfToken')],
  [ready([RECORD]), unknown('READY: discovery data is not a JSON object')],
  ['READY {"csrfToken":"secret"', unknown('READY: discovery data is not valid JSON')],
];

test('each valid line of the script is one event', () => {
  for (const [text, event] of LINES) {
    assert.deepEqual(parseBootstrapLine(`${MARKER} ${text}`, MARKER), event, text);
  }
});

test('a line is an event only with the marker, which may stand anywhere in it', () => {
  const status = { type: 'status', text: 'checking' };
  assert.deepEqual(parseBootstrapLine(`$ ${MARKER} STATUS checking`, MARKER), status);
  assert.equal(parseBootstrapLine('ffffffffffffffff STATUS checking', MARKER), null);
  assert.equal(parseBootstrapLine(`${MARKER}STATUS checking`, MARKER), null);
  assert.equal(parseBootstrapLine(' STATUS checking', ''), null);
});
