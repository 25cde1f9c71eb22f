/*
 * Feeds chunks of bytes to `SshStderr` and compares its two outputs: the lines that reach the log,
 * and the redacted tail that is kept to explain a failure.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ConnectionLog } from './connectionLog.ts';
import { SshStderr } from './sshStderr.ts';

function makeStderr() {
  const lines: string[] = [];
  const log = new ConnectionLog('box', (line) => lines.push(line));
  log.hide('a secret');
  const stderr = new SshStderr(log, (text) => text.replaceAll('/copy', '/own'));
  return { stderr, lines, write: (text: string | Buffer) => stderr.append(Buffer.from(text)) };
}

test('lines of stderr that arrive in pieces are joined', () => {
  const { stderr, lines, write } = makeStderr();
  // Single bytes split the é and the line break, so both the decoder and the unfinished line must
  // carry over from call to call.
  for (const byte of Buffer.from('/copy: café a secret\r\nrest')) write(Buffer.of(byte));
  assert.equal(stderr.tail, '/own: café <redacted>\r\n');
  stderr.flush();
  assert.equal(stderr.tail, '/own: café <redacted>\r\nrest\n');
  assert.deepEqual(lines, ['[ssh box] ssh: /copy: café <redacted>', '[ssh box] ssh: rest']);
});

test("only ssh's first hundred lines are logged, and none of the host's start-up files", () => {
  const { stderr, lines, write } = makeStderr();
  write('line\n \n'.repeat(99));
  // The 99 blank lines above took no place in the log, so one more line is logged here and 50 are
  // counted. The first flush writes that count and resets it, so the second adds nothing: 100 + 1
  // lines.
  write('line\n'.repeat(51));
  stderr.flush();
  stderr.flush();
  assert.equal(lines.length, 101);
  assert.equal(lines.at(-1), '[ssh box] ssh: 50 more lines not logged.');
  stderr.startSession();
  assert.equal(stderr.tail, '');
  write('from .bashrc\n');
  stderr.flush();
  assert.equal(stderr.tail, 'from .bashrc\n');
  assert.equal(lines.length, 101);
});

test('only the end of a long stderr is kept, without a first line that may hold half a secret', () => {
  const { stderr, write } = makeStderr();
  // These 8 + 65524 + 1 characters and the 5 of the next write are 2 over the limit. The cut
  // leaves `secret` without its start, which redaction would miss.
  write(`a secret${'x'.repeat(2 ** 16 - 12)}\n`);
  write('last\n');
  assert.equal(stderr.tail, 'last\n');
  for (let i = 0; i < 100; i++) write('y'.repeat(2 ** 16));
  write('\n');
  stderr.flush();
  assert.ok(stderr.tail.length <= 2 ** 16);
});
