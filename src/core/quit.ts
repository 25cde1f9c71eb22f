import { app, BaseWindow, session } from 'electron';
import type { LanguageServerHost } from '../languageServer/host.ts';
import { getFocusedHubWindow } from '../windows/registry.ts';
import { flushTrackedWindowState } from '../windows/windowState.ts';
import { lifecycle } from './lifecycle.ts';

/** Brings everything down in order, then lets the shell quit. */
export async function runQuitSequence(languageServer: LanguageServerHost): Promise<void> {
  lifecycle.isQuitting = true;
  // A destroyed window reports no close, so its place is saved before.
  flushTrackedWindowState(getFocusedHubWindow());
  for (const window of BaseWindow.getAllWindows()) window.destroy();
  await Promise.all([
    session.defaultSession
      .closeAllConnections()
      .catch(logged('Failed to close session connections:')),
    languageServer.killLanguageServer(),
  ]);
  app.quit();
}

const logged = (text: string) => (error: unknown) => console.error(text, error);
