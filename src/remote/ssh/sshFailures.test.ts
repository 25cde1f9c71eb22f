import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  classifySshFailure,
  otherForwardFailed,
  socksListenFailed,
  sshConfigProblem,
  usesProxy,
  windowsShellLine,
} from './sshFailures.ts';

const NO_SH = "'sh' is not recognized as an internal or external command,";
const CHANNEL = 'channel 2: open failed: connect failed: Connection refused';

const failures: [code: string, ...stderr: string[]][] = [
  [
    'HOSTKEY_REJECTED',
    'Host key verification failed.',
    'me@box: Permission denied (publickey,password).',
  ],
  ['UNKNOWN', 'Unable to negotiate with 1.2.3.4 port 22: no matching host key type found.'],
  ['UNKNOWN', 'Could not request local forwarding.'],
  ['CONNECTION_FAILED', 'ssh: Could not resolve hostname devbox: Name or service not known'],
  [
    'CONNECTION_FAILED',
    CHANNEL,
    'stdio forwarding failed',
    'Connection closed by UNKNOWN port 65535',
  ],
  ['FORWARDING_PROHIBITED', 'channel 0: open failed: administratively prohibited: open failed'],
  ['UNSUPPORTED_HOST', "me@box's password: ", 'Permission denied, please try again.', NO_SH],
  ['UNSUPPORTED_HOST', "sh: The term 'sh' is not recognized as a name of a cmdlet, function"],
  ['AUTH_FAILED', 'me@box: Permission denied (publickey,gssapi-with-mic).\r', 'later'],
  ['AUTH_FAILED', 'Received disconnect from 1.2.3.4 port 22:2: Too many authentication failures'],
  ['AUTH_FAILED', "ann@corp@devbox's password: "],
  ['CONNECTION_CLOSED', 'Connection closed by 1.2.3.4 port 22'],
  ['CONNECTION_CLOSED', 'client_loop: send disconnect: Broken pipe'],
  ['CONNECTION_CLOSED', 'Timeout, server devbox not responding.'],
  ['UNKNOWN', 'Welcome! Bad configuration option is our band.'],
];

test("ssh's messages decide the error code", () => {
  for (const [code, ...stderr] of failures) {
    const lines = `Welcome to the host\n${stderr.join('\n')}\n`;
    assert.deepEqual(classifySshFailure(lines, 255), { code, explained: true }, stderr[0]);
  }
});

test("without a known message, ssh's exit status decides the error code", () => {
  const unexplained = [
    '',
    CHANNEL,
    'Connection closed by UNKNOWN port 65535',
    'The old permission denied (publickey).',
    'The line\u2028connection closed by our caterer',
  ];
  for (const stderr of unexplained) {
    assert.deepEqual(
      [255, 1, null].map((status) => classifySshFailure(stderr, status)),
      ['CONNECTION_FAILED', 'UNKNOWN', 'UNKNOWN'].map((code) => ({ code, explained: false })),
      stderr,
    );
  }
});

test('the error of a Windows shell is found among other lines', () => {
  assert.equal(windowsShellLine(`hello\r\n${NO_SH}\r\noperable program`), NO_SH);
  assert.equal(windowsShellLine('sh: command not found'), undefined);
});

test("a failed port forward of the user's is told from a failed SOCKS port", () => {
  const forwards: [stderr: string, socks: boolean, other: boolean][] = [
    ['channel_setup_fwd_listener_tcpip: cannot listen to port: 2222', true, false],
    ['cannot listen to port: 2222\nCould not request local forwarding.', true, false],
    ['cannot listen to port: 22223', false, true],
    ['cannot listen to port: 2222\ncannot listen to port: 80', true, true],
    ['getaddrinfo(127.0.0.1): no address', true, false],
    ['Could not request local forwarding.', false, true],
    ['Warning: remote port forwarding failed for listen port 80', false, true],
    ['', false, false],
  ];
  for (const [stderr, socks, other] of forwards) {
    assert.equal(socksListenFailed(stderr, 2222), socks, stderr);
    assert.equal(otherForwardFailed(stderr, 2222), other, stderr);
  }
});

test('a proxy shows in the settings that ssh prints', () => {
  assert.equal(usesProxy('user me\nproxyjump gate\n'), true);
  assert.equal(usesProxy('proxycommand /usr/bin/nc %h %p'), true);
  assert.equal(usesProxy('user proxyjump gate\nproxycommand none\r\n'), false);
});

test("the error in the user's configuration that made ssh exit is found among others", () => {
  const refused = '/home/me/config: terminating, 1 bad configuration options';
  const named = '/home/me/config: line 3: Bad configuration option: \uFEFFhost';
  const deprecated = '/home/me/config line 2: Deprecated option "useroaming"';
  const unsupported = '/home/me/config line 1: Unsupported option "rhostsrsaauthentication"';
  const badValue = '/home/me/config line 4: unsupported option "on".';
  const problems: [problem: string | undefined, ...stderr: string[]][] = [
    [named, deprecated, named, refused],
    [badValue, unsupported, badValue, refused],
    ['/c line 3: missing argument.', '/c line 3: missing argument.', refused],
    ['Bad owner or permissions on /c', 'Bad owner or permissions on /c'],
    [undefined, deprecated],
    // ssh goes on after such an error alone.
    [undefined, named],
    [
      undefined,
      'command-line: line 0: Bad configuration option: x',
      'command-line: terminating, 1 bad configuration options',
    ],
  ];
  for (const [problem, ...stderr] of problems) {
    assert.equal(sshConfigProblem(stderr.join('\r\n')), problem);
  }
});
