/*
 * Drives the throttle with a mocked clock and compares what comes out, and in which order, with
 * what was pushed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentActivity } from '../computerActuator/agents.ts';
import { ActivityThrottle } from './activityThrottle.ts';

test('viewers hear less often that an agent types, but of the latest text, and in order', (t) => {
  t.mock.timers.enable({ apis: ['setTimeout', 'Date'], now: 1000 });
  // The throttle measures with `performance.now`, which the mocked timers don't cover.
  t.mock.method(performance, 'now', Date.now);
  const sent: string[] = [];
  const throttle = new ActivityThrottle(({ kind, appId }) => sent.push(`${kind} ${appId}`));
  const push = (kind: string, appId: number, id = 'a') => {
    const actor = { id, colorIndex: 0 };
    throttle.push({ kind, appId: String(appId), actor } as AgentActivity);
  };
  for (let i = 0; i < 20; i++) {
    push('type', i);
    t.mock.timers.tick(10);
  }
  t.mock.timers.tick(66);
  // `type 0` goes at once. `type 1`, 10 ms later, sets a timer for the remaining 56 ms, and by
  // then `type 6` is the latest.
  assert.deepEqual(sent.splice(0), ['type 0', 'type 6', 'type 13', 'type 19']);
  t.mock.timers.tick(66);

  push('type', 1);
  push('type', 2);
  push('type', 3, 'b');
  push('click', 4);
  push('ax_set_value', 5);
  // Agent `b` has a pace of its own, and the click first flushes `type 2`.
  assert.deepEqual(sent.splice(0), ['type 1', 'type 3', 'type 2', 'click 4', 'ax_set_value 5']);

  push('ax_set_value', 6);
  throttle.clear();
  t.mock.timers.tick(1000);
  assert.deepEqual(sent, []);
});
