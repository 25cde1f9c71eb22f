import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Debugger } from 'electron';
import { ensureGuestDebuggerAttached } from './sharedDebugger.ts';

test('what counts is that the connection stands, not who made it', () => {
  const attempt = (before: boolean, after: boolean) => {
    const answers = [before, after];
    let attempts = 0;
    const connection = {
      isAttached: () => answers.shift(),
      attach() {
        attempts++;
        throw new Error('Somebody else is here');
      },
    };
    return [ensureGuestDebuggerAttached(connection as unknown as Debugger), attempts];
  };
  assert.deepEqual(attempt(true, true), [true, 0]);
  assert.deepEqual(attempt(false, true), [true, 1]);
  assert.deepEqual(attempt(false, false), [false, 1]);
});
