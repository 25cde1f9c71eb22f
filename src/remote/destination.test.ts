/*
 * Checks the parsing of SSH hosts with tables and with the real ssh program, which must be on the
 * PATH. An accepted input is parsed, parsed again in its canonical form, turned into arguments and
 * given to ssh, whose resolved user, host and port must match the table. A refused input must fail
 * with the exact message. The last tests cover the demand for canonical text and the ids of hosts.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { userInfo } from 'node:os';
import { test } from 'node:test';
import { hostIdFor, parseSshDestination, toSshTarget } from './destination.ts';
import { RemoteError } from './errors/remoteError.ts';

const badIPv6 = (text: string) =>
  `"${text}" isn't a valid IPv6 address. Write an IPv6 address with a port in brackets, for example [::1]:2222.`;
/**
 * Quotes everything after the colon that starts the port, so `[::1]:22:33` is reported as `22:33`.
 */
const badPort = (text: string) => `Invalid port "${text}": use a number from 1 to 65535.`;

/** The user name that ssh uses by default. */
const { username: me } = userInfo();

// The last column is what ssh makes of the target: user, host and port.
const accepted: [input: string, destination: string, label: string, meant: string][] = [
  ['  devbox  ', 'devbox', 'devbox', `${me} devbox 22`],
  ['ann@devbox:2222', 'ssh://ann@devbox:2222', 'ann@devbox:2222', 'ann devbox 2222'],
  ['devbox:22', 'ssh://devbox:22', 'devbox:22', `${me} devbox 22`],
  ['devbox:65535', 'ssh://devbox:65535', 'devbox:65535', `${me} devbox 65535`],
  ['ssh://devbox', 'devbox', 'devbox', `${me} devbox 22`],
  ['[::1]', '::1', '::1', `${me} ::1 22`],
  ['[::1]:2222', 'ssh://[::1]:2222', '[::1]:2222', `${me} ::1 2222`],
  ['fe80::1:22', 'fe80::1:22', 'fe80::1:22', `${me} fe80::1:22 22`],
  ['[fe80::1%eth0]:23', 'ssh://[fe80::1%eth0]:23', '[fe80::1%eth0]:23', `${me} fe80::1%eth0 23`],
  ['ann@corp@devbox', 'ann@corp@devbox', 'ann@corp@devbox', 'ann@corp devbox 22'],
  ['ann@corp@devbox:23', 'ssh://ann%40corp@devbox:23', 'ann@corp@devbox:23', 'ann@corp devbox 23'],
  ['ssh://%61nn@devbox', 'ann@devbox', 'ann@devbox', 'ann devbox 22'],
  ['1.2.3.4:23', 'ssh://1.2.3.4:23', '1.2.3.4:23', `${me} 1.2.3.4 23`],
  ['devbox.', 'devbox.', 'devbox.', `${me} devbox. 22`],
];

for (const [input, destination, label, meant] of accepted) {
  test(`"${input}" reaches ssh as ${meant}`, () => {
    assert.deepEqual(parseSshDestination(input), { destination, label });
    // Parsing must leave a canonical destination as it is, because `toSshTarget` parses its input
    // again and throws if the result differs.
    assert.deepEqual(parseSshDestination(destination), { destination, label });
    const target = toSshTarget(destination);
    // With `-G`, ssh prints its resolved configuration and exits without connecting. `-F none`
    // keeps configuration files out, so a missing user or port falls back to ssh's defaults.
    const args = ['-G', '-T', '-F', 'none', ...target.options, '--', target.destination];
    const dump = execFileSync('ssh', args, { encoding: 'utf8' });
    const value = (keyword: string) => new RegExp(`^${keyword} (.*)$`, 'm').exec(dump)?.[1];
    assert.equal(['user', 'hostname', 'port'].map(value).join(' '), meant);
  });
}

const refused: [input: string, message: string][] = [
  [' ', 'Enter an SSH host, for example "devbox" or "user@host:2222".'],
  ['é'.repeat(1025), 'The SSH host is too long (at most 1024 characters).'],
  ['-p22', 'The SSH host must not start with "-".'],
  ['dev box', 'The SSH host must not contain spaces or control characters.'],
  ['devbox;ls', 'The SSH host must not contain ";".'],
  ['SSH://devbox', 'The SSH host must not contain "/".'],
  ['devé', 'The SSH host must not contain U+00E9.'],
  ['dev😀', 'The SSH host must not contain U+1F600.'],
  ['ssh://ann@corp@devbox', 'Write "@" inside the user name of an ssh:// URI as %40.'],
  ['ssh://@devbox', 'The user name before "@" is missing.'],
  ['ssh://u%zz@devbox', 'Invalid percent-encoding in the user name "u%zz".'],
  [
    'ssh://fe80::1',
    'Write an IPv6 address in an ssh:// URI in brackets, for example ssh://[::1]:2222.',
  ],
  ['ssh://%2Dx@devbox', 'The user name must not start with "-".'],
  ['ssh://%20@devbox', `"%20" isn't a valid user name.`],
  ['a%40b@devbox', `"a%40b" isn't a valid user name.`],
  ['a@-b@devbox', `"a@-b" isn't a valid user name.`],
  ['[::1', 'Missing "]" after the IPv6 address in "[::1".'],
  ['[1.2.3.4]:22', badIPv6('1.2.3.4')],
  ['a:b:c', badIPv6('a:b:c')],
  ['fe80::1%', badIPv6('fe80::1%')],
  ['[::1]x', 'Unexpected "x" after "]".'],
  ['[::1]:22:33', badPort('22:33')],
  ['me@devbox@', 'The host name is missing.'],
  ['ssh://-oProxyCommand', 'The host name must not start with "-".'],
  ['a..b', `"a..b" isn't a valid host name.`],
  ['devbox%eth0', `"devbox%eth0" isn't a valid host name.`],
  ['devbox:', badPort('')],
  ['devbox:022', badPort('022')],
  ['devbox:65536', badPort('65536')],
];

test('invalid destinations are refused with a reason', () => {
  for (const [input, message] of refused) {
    // Given an error object, `assert.throws` compares its name, message and own properties, so the
    // code and the flags must match too.
    const expected = new RemoteError('INVALID_DESTINATION', message);
    assert.throws(() => parseSshDestination(input), expected, input);
  }
});

test('only canonical destinations are turned into arguments of ssh', () => {
  for (const input of ['devbox:2222', ' devbox']) {
    const message = `"${input.trim()}" must be normalized with parseSshDestination first.`;
    assert.throws(() => toSshTarget(input), new RemoteError('INVALID_DESTINATION', message));
  }
});

test('the id of a host depends on the chosen config file', () => {
  // Without a config file the destination alone is hashed. With one, a NUL character and the path
  // follow it.
  const ids = [undefined, '', '/home/me/alt'].map((file) => hostIdFor('devbox', file));
  assert.equal(new Set(ids).size, 3);
  for (const id of ids) assert.match(id, /^[\da-f]{12}$/);
});
