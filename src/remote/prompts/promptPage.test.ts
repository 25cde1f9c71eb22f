/*
 * Checks the estimates of wrapped lines and page height against sums worked out by hand, at a
 * width of 52 columns for the lines.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { lineCount, pageHeight } from './promptPage.ts';

test('the prompt window is high enough for its texts, up to a limit', () => {
  const lines: [text: string, count: number][] = [
    ['', 1],
    ['x'.repeat(52), 1],
    ['x'.repeat(53), 2],
    ['字'.repeat(26), 1],
    ['字'.repeat(27), 2],
    ['ab '.repeat(20), 2],
    ['ab\n', 2],
  ];
  for (const [text, count] of lines) assert.equal(lineCount(text, 52), count, text);

  const height = (title: string, message = '', retry = false) =>
    pageHeight({ title, message, retry });
  // One title line gives 20 + 18 + 22 + 48 + 52 + 20 = 180. Thirteen message lines add 6 + 234,
  // which is exactly the limit of 420.
  const heights = [
    height('Title'),
    height('Title', 'text'),
    height('Title', 'text', true),
    height('x'.repeat(39)),
    height('Title', '\n'.repeat(11)),
    height('Title', '\n'.repeat(12)),
    height('Title', '\n'.repeat(1999)),
  ];
  assert.deepEqual(heights, [180, 204, 228, 202, 402, 420, 420]);
});
