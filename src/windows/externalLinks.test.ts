/*
 * Checks which links may leave the application, what is handed to the system and what reaches the
 * log. `shell.openExternal` and `console.warn` are mocked in the test that opens links, so no
 * program starts and the warnings can be compared word for word. The other tests run tables of
 * cases through pure functions.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { shell } from 'electron';
import { classifyExternalUrl, isSameOrigin, openExternalSafely } from './externalLinks.ts';

test('the policy decides which schemes may be opened', () => {
  const cases: [unknown, confirmed: string, unconfirmed: string][] = [
    ['https://example.com', 'allow', 'allow'],
    ['mailto:someone@example.com', 'allow', 'allow'],
    ['sftp://host/file', 'allow', 'deny'],
    ['C:\\Windows\\system32\\calc.exe', 'deny', 'deny'],
    ['FILE:///etc/passwd', 'deny', 'deny'],
    ['plugin://sidecar/', 'deny', 'deny'],
    ['example.com/path', 'deny', 'deny'],
    [undefined, 'deny', 'deny'],
  ];
  for (const [url, confirmed, unconfirmed] of cases) {
    assert.equal(classifyExternalUrl(url, 'confirmed'), confirmed, `confirmed ${url}`);
    assert.equal(classifyExternalUrl(url, 'unconfirmed'), unconfirmed, `unconfirmed ${url}`);
  }
});

test('a link is opened in its escaped form, and only its scheme is logged', async (t) => {
  const warn = t.mock.method(console, 'warn', () => {});
  const open = t.mock.method(shell, 'openExternal', async () => {});
  await openExternalSafely('https://example.com/a b', 'unconfirmed');
  assert.deepEqual(open.mock.calls[0]?.arguments, ['https://example.com/a%20b']);

  // The error's message repeats the URL on purpose, to show that just the error's name gets into
  // the log.
  open.mock.mockImplementation(async (url: string) => {
    throw new TypeError(`cannot open ${url}`);
  });
  await openExternalSafely('https://example.com/secret', 'confirmed');
  await openExternalSafely('smb://secret/share', 'confirmed');
  await openExternalSafely('secret', 'confirmed');
  // A million letters and a colon parse as a URL with a huge scheme. It isn't among the
  // unconfirmed ones allowed, so it is blocked, and the log gets its first 100 letters.
  await openExternalSafely(`${'x'.repeat(1e6)}:`, 'unconfirmed');
  // Four warnings for five calls, since the first link was opened without one.
  assert.deepEqual(
    warn.mock.calls.map((call) => call.arguments[0]),
    [
      '[externalUrl] Failed to open external URL with scheme "https" (TypeError)',
      '[externalUrl] Blocked external URL with scheme "smb"',
      '[externalUrl] Blocked external URL with scheme "<invalid>"',
      `[externalUrl] Blocked external URL with scheme "${'x'.repeat(100)}"`,
    ],
  );
});

test('two URLs have the same origin if scheme, host and port are equal', () => {
  const cases: [string, string, boolean][] = [
    ['https://127.0.0.1:4000/a', 'https://127.0.0.1:4000/b?c#d', true],
    ['https://127.0.0.1:4000/', 'https://127.0.0.1:4001/', false],
    ['file:///a', 'file:///a', false],
    ['/relative', 'https://127.0.0.1/', false],
  ];
  for (const [target, current, same] of cases) assert.equal(isSameOrigin(target, current), same);
});
