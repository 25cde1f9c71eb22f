/*
 * Checks how predicates and listeners combine when some throw, come twice or leave midway. The
 * registries live in the module and outlast a test, so every registration is undone through
 * `t.after`; one left behind would change the answers in later tests.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import {
  type GuestPredicate,
  isGuestAgentControlled,
  isGuestAgentOwned,
  notifyGuestAgentControlArmed,
  onGuestAgentControlArmed,
  registerGuestAgentControlPredicate,
  registerGuestAgentOwnershipPredicate,
} from './agentControl.ts';

/**
 * Returns the undo of the control predicate only, for tests that withdraw it early; calling it
 * again afterwards does no harm.
 */
function register(t: TestContext, controls: GuestPredicate, owns?: GuestPredicate) {
  const undo = registerGuestAgentControlPredicate(controls);
  t.after(undo);
  if (owns) t.after(registerGuestAgentOwnershipPredicate(owns));
  return undo;
}

const failing = () => {
  throw new Error('Object has been destroyed');
};

test('an agent controls a guest if one predicate says so, though others fail', (t) => {
  const degrees = (id: number) => [isGuestAgentControlled(id), isGuestAgentOwned(id)];
  assert.deepEqual(degrees(1), [false, false]);
  // Registered first, so it is asked first: the later predicates count only if its error is
  // caught.
  register(t, failing, failing);
  const controls = (id: number) => id === 1;
  const unregister = register(t, controls, (id) => id === 2);
  register(t, controls);
  assert.deepEqual([1, 2, 3].map(degrees), [
    [true, true],
    [false, true],
    [false, false],
  ]);
  // The set holds `controls` once despite two registrations, so a single undo removes it.
  unregister();
  assert.deepEqual(degrees(1), [false, false]);
  register(t, controls);
  // This undo is spent, so it must not remove the function that was just added anew.
  unregister();
  assert.deepEqual(degrees(1), [true, true]);
});

test('an invalid guest id reaches no predicate or listener', (t) => {
  const asked = t.mock.fn(() => true);
  register(t, asked, asked);
  t.after(onGuestAgentControlArmed(asked));
  for (const id of [0, -1, 2.5, Number.NaN, '7' as never, undefined as never]) {
    assert.equal(isGuestAgentControlled(id), false);
    assert.equal(isGuestAgentOwned(id), false);
    notifyGuestAgentControlArmed(id);
  }
  assert.equal(asked.mock.callCount(), 0);
});

test('news of an agent’s control reaches all listeners of that moment, though one fails', (t) => {
  const heard: string[] = [];
  const late = () => heard.push('late');
  // Leaves and adds a listener during the round. The round runs over a copy, so `late` is first
  // heard in the next one, after `last 5`.
  const leave = onGuestAgentControlArmed(() => {
    heard.push('once');
    leave();
    t.after(onGuestAgentControlArmed(late));
  });
  t.after(onGuestAgentControlArmed(failing));
  t.after(onGuestAgentControlArmed((id) => heard.push(`last ${id}`)));
  notifyGuestAgentControlArmed(5);
  assert.deepEqual(heard, ['once', 'last 5']);
  notifyGuestAgentControlArmed(5);
  assert.deepEqual(heard.slice(2), ['last 5', 'late']);
});
