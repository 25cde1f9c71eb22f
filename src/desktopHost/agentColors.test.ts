/*
 * Checks how `AgentColors` settles clashes, frees colours and keeps those already given.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AgentColors } from './agentColors.ts';

test('agents that are present together have different colours', () => {
  const colors = new AgentColors();
  // The ids of all three lead to the same colour.
  colors.sync(['a', 'i']);
  assert.deepEqual(
    ['a', 'i'].map((id) => colors.of(id)),
    [4, 5],
  );
  colors.sync(['i']);
  const entry = { actor: { id: 'q', colorIndex: 0 }, kind: 'click' };
  // `a` is gone, so its colour 4 is free for `q`, while `i` keeps 5.
  assert.deepEqual(colors.recolor(entry), { actor: { id: 'q', colorIndex: 4 }, kind: 'click' });
  assert.equal(colors.of('i'), 5);
  const nine = Array.from({ length: 9 }, (_, i) => `agent ${i}`);
  colors.sync(nine);
  const slots = nine.map((id) => colors.of(id));
  // The ninth agent is left out, as it may have to share a colour.
  assert.equal(new Set(slots.slice(0, 8)).size, 8);
});
