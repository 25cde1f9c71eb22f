import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { app, webContents } from 'electron';
import { buildPages } from '../scripts/build.ts';
import { Engine, state, switches } from '../shell/testing/index.ts';
import { until } from './until.ts';

/** Starts the stand-in shell in a test's own process, for tests that need real pages but no whole application. */
export async function startShell() {
  // `npm test` has built the page scripts for all test files together.
  if (!process.env.HUB_PAGES_BUILT) await buildPages();
  const userData = mkdtempSync(join(tmpdir(), 'shell-test-'));
  switches.set('user-data-dir', userData);
  const engine = await Engine.start({ userData, screen: { width: 1280, height: 800 }, switches });
  state.engine = engine;
  // Without a listener, the application would quit when the last window closes.
  app.on('window-all-closed', () => {});
  const stop = async () => {
    await engine.close();
    engine.defaultContext.forwarder.closeAllConnections();
    rmSync(userData, { recursive: true, force: true, maxRetries: 5 });
  };
  return { userData, stop };
}

/** Fails if a page stays open. Pages that have been closed take a moment to go. */
export async function checkNoPageIsLeft(): Promise<void> {
  const left = () => webContents.getAllWebContents().map((page) => page.getURL());
  await until('the pages to go', () => left().length === 0).catch(() => {});
  assert.deepEqual(left(), []);
}
