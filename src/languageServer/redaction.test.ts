/*
 * Checks the log redaction of URLs and of command lines with pairs of input and expected text.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { redactSensitiveArgsForLog, redactUrlTokens } from './redaction.ts';

test('URLs in the log show no token', () => {
  // Repeated names collapse: setting `csrf` replaces its first value and drops the second. In the
  // fragment each `t` is replaced, even one without a value, while `tx` stays.
  const cases: [string, string][] = [
    ['https://h/p?csrf=1&a=2&csrf=3', 'https://h/p?csrf=REDACTED&a=2'],
    ['https://h?_workstationAccessToken=x', 'https://h/?_workstationAccessToken=REDACTED'],
    ['https://h/#a=1&t=secret&t&b', 'https://h/#a=1&t=REDACTED&t=REDACTED&b'],
    ['https://h/#tx=1', 'https://h/#tx=1'],
    ['no address', 'no address'],
  ];
  for (const [url, expected] of cases) assert.equal(redactUrlTokens(url), expected);
});

test('command lines in the log show no token', () => {
  // The value may follow as a separate word or after the first equals sign, so `y=z` goes as a
  // whole. `--csrf_tokens` stays because names are compared in full.
  const args =
    '--a --csrf_token x --host_bridge_token=y=z --host_bridge_url=u --csrf_tokens --csrf_token';
  assert.equal(
    redactSensitiveArgsForLog(args.split(' ')).join(' '),
    '--a --csrf_token REDACTED --host_bridge_token=REDACTED --host_bridge_url=u --csrf_tokens --csrf_token',
  );
});
