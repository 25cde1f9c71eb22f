/*
 * Compares whole user-facing texts with a table, then checks the cleaning of a host's text. The
 * table's expected values call `describeRemoteError` for general explanations, so the tests pin
 * how the parts are combined and not the wording of those explanations.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { logFilePath } from '../../util/logFile.ts';
import { RemoteError, type RemoteErrorCode, type RemoteErrorOptions } from './remoteError.ts';
import { sanitizeRemoteText } from './sanitizeRemoteText.ts';
import { describeRemoteError, LINUX_HOST_NEEDED, userMessage } from './userTexts.ts';

const logs = `Logs: ${logFilePath()}`;

/**
 * The `AUTH_FAILED` rows need a platform where `canPrompt()` is true; elsewhere both would get the
 * text for `no`. The two Windows rows take different paths: one is recognised by the system name
 * that the host reported, the other by a shell's complaint in ssh's output.
 */
const cases: [code: RemoteErrorCode, message: string, options: RemoteErrorOptions, text: string][] =
  [
    ['CANCELLED', 'Sign-in cancelled.', { userCancelled: true }, 'Sign-in cancelled.'],
    ['CANCELLED', 'Connection cancelled.', {}, 'The connection was closed before it finished.'],
    ['UNKNOWN', 'No folder.', {}, `${describeRemoteError('UNKNOWN', 'yes')}\nNo folder.\n${logs}`],
    ['SSH_CONFIG_INVALID', 'It is a key.', { explainsItself: true }, 'It is a key.'],
    [
      'SSH_CONFIG_INVALID',
      'line 3',
      {},
      `${describeRemoteError('SSH_CONFIG_INVALID', 'yes')}\nline 3\n${logs}`,
    ],
    [
      'UNSUPPORTED_HOST',
      'MINGW64_NT-10.0 is no Linux',
      { reportedByRemote: true },
      `Windows SSH hosts aren't supported yet. ${LINUX_HOST_NEEDED}\nbox reported: MINGW64_NT-10.0 is no Linux`,
    ],
    [
      'UNSUPPORTED_HOST',
      "ssh exited (exit code 1): 'sh' is not recognized as an internal or external command",
      {},
      `Windows SSH hosts aren't supported yet. ${LINUX_HOST_NEEDED}\nssh exited (exit code 1): 'sh' is not recognized as an internal or external command`,
    ],
    [
      'UNSUPPORTED_HOST',
      'Darwin',
      { reportedByRemote: true },
      `${describeRemoteError('UNSUPPORTED_HOST', 'yes')}\nbox reported: Darwin`,
    ],
    ['LS_STOPPED', '', { reportedByRemote: true }, describeRemoteError('LS_STOPPED', 'yes')],
    ['AUTH_FAILED', '', { couldPrompt: true }, describeRemoteError('AUTH_FAILED', 'yes')],
    ['AUTH_FAILED', '', {}, describeRemoteError('AUTH_FAILED', 'onReconnect')],
  ];

test("an error's text repeats nothing, and marks what the host has reported", () => {
  for (const [code, message, options, text] of cases) {
    assert.equal(userMessage(new RemoteError(code, message, options), 'box'), text);
  }
});

test("a host's text loses its control and invisible characters", () => {
  // Characters are replaced one by one, so `\r\n` becomes two spaces unless newlines are kept,
  // when it becomes one `\n`. The zero-width joiner U+200D stays.
  const text = 'a\tb\r\nc\u202Ed\u200De\u00ADf';
  assert.equal(sanitizeRemoteText(text), 'a b  c d\u200De f');
  assert.equal(sanitizeRemoteText(text, 500, { keepNewlines: true }), 'a b\nc d\u200De f');
  // The limit is inclusive: 500 characters pass unchanged, while 501 are cut to 500 and get an
  // ellipsis.
  assert.equal(sanitizeRemoteText('x'.repeat(500)), 'x'.repeat(500));
  assert.equal(sanitizeRemoteText('x'.repeat(501)), `${'x'.repeat(500)}…`);
});
