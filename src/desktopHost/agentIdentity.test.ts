/*
 * Checks the colour and label functions against fixed results, with no host or helper process.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { overlayColorHex, overlayColorIndex, overlayLabel } from './agentIdentity.ts';

test("an agent's colour follows from its id, and its label holds nothing invisible", () => {
  assert.deepEqual(
    ['a', 'agent-1', 'agent-2'].map((id) => overlayColorIndex(id)),
    [4, 0, 1],
  );
  // Of eight colours, -1 wraps to 7 and 9 to 1, while 2.5 is no integer, so the id decides.
  assert.deepEqual(
    [-1, 9, 2.5].map((index) => overlayColorIndex('a', index)),
    [7, 1, 4],
  );
  assert.deepEqual([0, 13, -1.5].map(overlayColorHex), ['#0a84ff', '#40c8e0', '#ac8e68']);
  // The limit counts code points, so 32 emoji pass whole. The last label is cut to 31 and then
  // loses its trailing space.
  const labels: [string, string][] = [
    ['  a\tb\n c  ', 'a b c'],
    ['\u200b\u202e', 'unnamed'],
    ['x'.repeat(33), `${'x'.repeat(31)}…`],
    ['😀'.repeat(32), '😀'.repeat(32)],
    [`${'x'.repeat(30)} yz`, `${'x'.repeat(30)}…`],
  ];
  for (const [raw, label] of labels) assert.equal(overlayLabel(raw), label);
});
