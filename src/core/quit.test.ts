import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { app } from 'electron';
import { runQuitSequence } from './quit.ts';

test('the application ends, with an exit code, even if a step of its quit fails', async () => {
  const exit = mock.method(app, 'exit', () => {});
  const log = mock.method(console, 'error', () => {});
  const flagSync = {
    dispose() {
      throw new Error('a mistake');
    },
  };
  await runQuitSequence({ flagSync } as unknown as Parameters<typeof runQuitSequence>[0]);
  assert.deepEqual(exit.mock.calls[0]?.arguments, [1]);
  assert.match(String(log.mock.calls[0]?.arguments), /a mistake/);
});
