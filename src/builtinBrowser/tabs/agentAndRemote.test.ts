/*
 * Takes one tab through a fixed sequence of remote and agent states, and after each stage checks
 * what the Hub page was sent and what the revocation listeners heard. The stages build on each
 * other: the flags that one leaves are the start of the next, so their order matters.
 */
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { startShell } from '../../../test/shell.ts';
import { openTabWindow } from '../../../test/tabWindow.ts';

let stop: () => Promise<void>;
before(async () => {
  ({ stop } = await startShell());
});
after(() => stop());

test('the user and the agent take control of a tab from a remote viewer', async (t) => {
  const { registry, page, acquire } = openTabWindow(t);
  const entry = await acquire('a');
  const sent = t.mock.method(page, 'send', () => {});
  const log = t.mock.method(console, 'error', () => {});
  const heard: string[] = [];
  registry.onRemoteControlRevoked(() => {
    throw new Error('Broken');
  });
  registry.onRemoteControlRevoked((key, reason) => heard.push(`${key} ${reason}`));
  /** Number of state changes that the Hub page was sent, and the revocations that the listeners got. */
  const news = () => {
    const events = sent.mock.calls.map(({ arguments: [, event] }) => event.type);
    sent.mock.resetCalls();
    return [
      events.filter((type) => type === 'remote-state-changed').length,
      heard.splice(0).join(),
    ];
  };

  registry.setRemoteStreamActive('a', true);
  registry.setRemoteControlActive('a', true);
  // Repeats the state that is already set, so it adds no third event.
  registry.setRemoteControlActive('a', true);
  assert.deepEqual(news(), [2, '']);
  registry.setAgentStepActive('a', true);
  // Refused while the agent's step runs: the one event counted below comes from the step taking
  // control away.
  registry.setRemoteControlActive('a', true);
  assert.equal(registry.isRemoteControlActive('a'), false);
  assert.deepEqual(news(), [1, 'a agent-step-started']);
  registry.setAgentStepActive('a', false);
  registry.requestRemoteControlRevocation('a');
  // No tab has this key, and the known tab isn't controlled any more, yet the listeners hear of
  // both requests.
  registry.requestRemoteControlRevocation('unknown', 'local-reclaim');
  assert.deepEqual(news(), [0, 'a local-user-interaction,unknown local-reclaim']);

  registry.setRemoteControlActive('a', true);
  // Stopping the stream also ends control, in the same event. With the one for the start of
  // control that makes 2.
  registry.setRemoteStreamActive('a', false);
  assert.equal(entry.remoteControlActive, false);
  assert.deepEqual(news(), [2, '']);
  entry.crashed = true;
  registry.setRemoteStreamActive('a', true);
  registry.setRemoteControlActive('a', true);
  assert.deepEqual([registry.isRemoteStreamActive('a'), ...news()], [false, 0, '']);
  assert.ok(registry.isTabEverAgentOwned('a'));
  assert.ok(log.mock.callCount() > 0, 'the broken listener is in the log');
});
