import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Debugger } from 'electron';
import { ensureGuestDebuggerAttached } from './sharedDebugger.ts';

test('a guest’s debugger counts as attached even if another module has attached it', () => {
  const attempt = (before: boolean, after: boolean) => {
    const answers = [before, after];
    let attempts = 0;
    const connection = {
      isAttached: () => answers.shift(),
      attach() {
        attempts++;
        throw new Error('Another debugger is already attached');
      },
    };
    return [ensureGuestDebuggerAttached(connection as unknown as Debugger), attempts];
  };
  assert.deepEqual(attempt(true, true), [true, 0]);
  assert.deepEqual(attempt(false, true), [true, 1]);
  assert.deepEqual(attempt(false, false), [false, 1]);
});
