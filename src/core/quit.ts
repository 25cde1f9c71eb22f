import { setTimeout as pause } from 'node:timers/promises';
import { app, BaseWindow, dialog, session } from 'electron';
import { stopMainActuatorClient } from '../actuator/mainClient.ts';
import type { KestrowFlagSync } from '../languageServer/flagSync.ts';
import type { LanguageServerHost } from '../languageServer/host.ts';
import type { HostBridgeServerHandle } from '../languageServer/hostBridge.ts';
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

/** How long the language server may take to hear that the actuators go away. */
const GOODBYE_LIMIT_MS = 2000;

export interface RunningServices {
  languageServer: LanguageServerHost;
  flagSync: KestrowFlagSync | undefined;
  hostBridge: HostBridgeServerHandle | undefined;
}

/** Brings everything down in order, then lets the shell quit. */
export async function runQuitSequence({ languageServer, flagSync, hostBridge }: RunningServices) {
  lifecycle.isQuitting = true;
  flagSync?.dispose();
  // A destroyed window reports no close, so its place is saved before.
  flushTrackedWindowState(getFocusedHubWindow());
  for (const window of BaseWindow.getAllWindows()) window.destroy();
  await Promise.race([stopMainActuatorClient(), pause(GOODBYE_LIMIT_MS)]);
  await Promise.all([
    session.defaultSession
      .closeAllConnections()
      .catch(logged('Failed to close session connections:')),
    languageServer.killLanguageServer(),
  ]);
  // Last, since the language server is its only client.
  await hostBridge?.close().catch(logged('Failed to close host bridge server:'));
  app.quit();
}

const logged = (text: string) => (error: unknown) => console.error(text, error);
