/*
 * Runs `runQuitSequence` with just the services that a case needs, and mocks the Electron calls
 * that would end the process. One case looks at the store at the moment of `app.quit`, the other
 * expects `app.exit` after a step that throws.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { mock, test } from 'node:test';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { app, session } from 'electron';
import { StorageManager } from '../store/storageManager.ts';
import { runQuitSequence } from './quit.ts';

type Services = Parameters<typeof runQuitSequence>[0];

test('changes of a page that arrive while the language server ends are saved', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'quit-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const store = new StorageManager({ storagePath: join(folder, 'store.json') });
  const languageServer = {
    async killLanguageServer() {
      await nextTurn();
      // Comes one turn after the kill has begun, so a quit that didn't wait for the kill could
      // miss it.
      void store.updateItems({ last: 'change' });
    },
  };
  t.mock.method(session.defaultSession, 'closeAllConnections', async () => {});
  const quit = t.mock.method(app, 'quit', () => store.getItemsSync());
  await runQuitSequence({ store, languageServer } as unknown as Services);
  assert.deepEqual({ ...quit.mock.calls[0]?.result }, { last: 'change' });
});

// Must stay the last case: it leaves `lifecycle.hasFailed` set, with which the case above would
// reach `app.exit` instead of `app.quit`.
test('the application ends, with an exit code, even if a step of its quit fails', async () => {
  const exit = mock.method(app, 'exit', () => {});
  const log = mock.method(console, 'error', () => {});
  const flagSync = {
    dispose() {
      throw new Error('a mistake');
    },
  };
  await runQuitSequence({ flagSync } as unknown as Services);
  assert.deepEqual(exit.mock.calls[0]?.arguments, [1]);
  assert.match(String(log.mock.calls[0]?.arguments), /a mistake/);
});
