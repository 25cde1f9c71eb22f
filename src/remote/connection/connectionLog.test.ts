import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ConnectionLog } from './connectionLog.ts';

test("a connection's log holds no secrets, and only so many lines a minute", (t) => {
  let now = 0;
  t.mock.method(performance, 'now', () => now);
  const lines: string[] = [];
  const log = new ConnectionLog('box', (line) => lines.push(line));
  log.hide('12345678');
  // A host may choose a token that is part of many words.
  log.hide('e');
  log.write('token 12345678, here');
  assert.deepEqual(lines, ['[ssh box] token <redacted>, here']);

  log.hide('one-time', 1000);
  const seen = [0, 999, 1000].map((passed) => {
    now = passed;
    return log.redact('one-time');
  });
  assert.deepEqual(seen, ['<redacted>', '<redacted>', 'one-time']);

  for (let i = 0; i < 100_000; i++) log.write('flood');
  assert.equal(lines.length, 500);
  now = 60_000;
  log.write('later');
  assert.equal(lines.at(-1), '[ssh box] (99501 lines left out) later');
});
