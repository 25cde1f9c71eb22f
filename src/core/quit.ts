import { app, BaseWindow, dialog, session } from 'electron';
import type { LanguageServerHost } from '../languageServer/host.ts';
import {
  getFocusedHubWindow,
  getHubWindows,
  setShowQuitConfirmation,
} from '../windows/registry.ts';
import { flushTrackedWindowState } from '../windows/windowState.ts';
import { lifecycle } from './lifecycle.ts';

const QUIT_BUTTON = 1;

/** Asks the user, and goes on running meanwhile. Without a window there is nobody to ask. */
export async function confirmQuit(): Promise<void> {
  setShowQuitConfirmation(false);
  const windows = getHubWindows();
  const focused = getFocusedHubWindow();
  const parent = windows.find((window) => window === focused) ?? windows[0];
  if (!parent) return;
  const { response } = await dialog.showMessageBox(parent, {
    type: 'question',
    title: 'Confirm Quit',
    message: 'Are you sure you want to quit?',
    detail: 'There may be agents or background tasks running.',
    buttons: ['Cancel', 'Quit'],
    defaultId: QUIT_BUTTON,
    cancelId: 0,
  });
  if (response === QUIT_BUTTON) app.quit();
}

export interface QuitOptions {
  languageServer: LanguageServerHost;
  /** Ends what listens to the store or asks the server at intervals. */
  stopBackgroundWork(): void;
}

/** Brings everything down in order, then lets the shell quit. */
export async function runQuitSequence({ languageServer, stopBackgroundWork }: QuitOptions) {
  lifecycle.isQuitting = true;
  stopBackgroundWork();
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
