import assert from 'node:assert/strict';
import { test } from 'node:test';
import { truncateUtf8 } from './utf8.ts';

test('a text is cut to a number of bytes without splitting a character', () => {
  for (const [text, maxBytes, expected] of [
    ['héllo', 2, 'h'],
    ['héllo', 3, 'hé'],
    ['héllo', 6, 'héllo'],
    ['🙂a', 3, ''],
    ['🙂a', 4, '🙂'],
    ['abc', 0, ''],
    ['abc', -1, ''],
    ['lone \ud800', 100, 'lone \ud800'],
  ] as const) {
    assert.equal(truncateUtf8(text, maxBytes), expected, `${text} in ${maxBytes}`);
  }
});
