/*
 * Runs takeovers against hooks that only write down their name and the agent's id. The order of
 * that list shows what a takeover sets off: a pause at its start, then a resume, a release or an
 * expiry, depending on whether the agent still has a lease and on who ends it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentRow } from '../computerActuator/agents.ts';
import { TAKEOVER_MAX_MS, Takeovers } from './takeovers.ts';

const agent = (id: string, stopped = false) => ({ actor: { id }, stopped }) as AgentRow;

function takeovers() {
  const calls: string[] = [];
  const note = (name: string) => (id: string) => void calls.push(`${name} ${id}`);
  const tiles = new Takeovers({
    pauseAgent: note('pause'),
    resumeAgent: async (id) => note('resume')(id),
    onReleased: note('released'),
    onExpired: note('expired'),
  });
  return { tiles, calls };
}

test('an agent can be taken over and handed back once, a stopped one never', async () => {
  const { tiles, calls } = takeovers();
  assert.equal(tiles.take(agent('s', true)), false);
  assert.deepEqual([tiles.take(agent('a')), tiles.take(agent('a'))], [true, false]);
  // The first call ends the takeover before it awaits anything, so the second finds none and the
  // agent is resumed once.
  assert.deepEqual(await Promise.all([tiles.handBack('a'), tiles.handBack('a')]), [true, false]);
  assert.deepEqual(calls, ['pause a', 'resume a']);
});

test('an agent that leaves while it is taken over keeps its tile, and is not resumed', async () => {
  const { tiles, calls } = takeovers();
  assert.equal(tiles.leftLease(agent('x')), false);
  for (const id of ['a', 'b', 'c']) tiles.take(agent(id));
  for (const id of ['a', 'b']) tiles.leftLease(agent(id));
  // Agents with a lease come first, then the retained ones in the order in which they left.
  const view = tiles.view([agent('c')]).map(({ actor, stopped }) => [actor.id, stopped]);
  assert.deepEqual(view, [
    ['c', false],
    ['a', true],
    ['b', true],
  ]);
  // With its lease back, b is no longer retained, so it is resumed while a is merely released.
  tiles.inLease('b');
  calls.length = 0;
  await tiles.handBack('a');
  await tiles.handBack('b');
  assert.deepEqual(calls, ['released a', 'resume b']);
});

test('a takeover that is forgotten ends by itself, for good', async (t) => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { tiles, calls } = takeovers();
  for (const id of ['a', 'b', 'c']) tiles.take(agent(id));
  tiles.leftLease(agent('b'));
  // Ending the takeover also clears its timer, so c doesn't show up among the expired.
  tiles.end('c');
  calls.length = 0;
  t.mock.timers.tick(TAKEOVER_MAX_MS);
  assert.deepEqual(calls, ['expired a', 'released b', 'expired b']);
  assert.equal(await tiles.handBack('a'), false);
});
