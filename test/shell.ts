import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { app, webContents } from 'electron';
import { buildPages } from '../scripts/build.ts';
import { Engine, state, switches } from '../shell/testing/index.ts';

/**
 * Runs the stand-in shell within a test file, for parts of the application that need real pages but
 * no whole application.
 */
export async function startShell() {
  // `npm test` has built them for all test files together.
  if (!process.env.HUB_PAGES_BUILT) await buildPages();
  const userData = mkdtempSync(join(tmpdir(), 'shell-test-'));
  switches.set('user-data-dir', userData);
  const engine = await Engine.start({ userData, screen: { width: 1280, height: 800 }, switches });
  state.engine = engine;
  // Without a listener the end of the last window is the end of the process.
  app.on('window-all-closed', () => {});
  const stop = async () => {
    await engine.close();
    engine.defaultContext.forwarder.closeAllConnections();
    rmSync(userData, { recursive: true, force: true, maxRetries: 5 });
  };
  return { userData, stop };
}

/** Pages that were closed take a moment to go; whatever stays was left behind. */
export async function checkNoPageIsLeft(): Promise<void> {
  const left = () => webContents.getAllWebContents().map((page) => page.getURL());
  for (let patience = 250; left().length > 0 && patience > 0; patience--) await setTimeout(20);
  assert.deepEqual(left(), []);
}
