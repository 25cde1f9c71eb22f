import { app, BaseWindow, session } from 'electron';
import { closeAllBrowserSessions } from '../browserEngine/browserEngine.ts';
import type { KestrowFlagSync } from '../languageServer/flagSync.ts';
import type { LanguageServerHost } from '../languageServer/host.ts';
import type { HostBridgeServerHandle } from '../languageServer/hostBridge.ts';
import type { RemoteWork } from '../remote/hosts/remoteWork.ts';
import type { StorageManager } from '../store/storageManager.ts';
import { protocolSchemeFor } from '../util/deepLinkScheme.ts';
import { lifecycle } from '../util/lifecycle.ts';
import { within } from '../util/within.ts';
import {
  getFocusedHubWindow,
  getHubWindows,
  setShowQuitConfirmation,
} from '../windows/registry.ts';
import { showBox } from '../windows/showBox.ts';
import { flushTrackedWindowState } from '../windows/windowState.ts';
import type { AutoUpdater } from './updates/autoUpdater.ts';
import { restartAfterQuit } from './updates/restartAfterQuit.ts';

const QUIT_BUTTON = 1;

let isAsking = false;

/** Asks the user, once, and goes on running meanwhile. Without a window there is nobody to ask. */
export async function confirmQuit(): Promise<void> {
  setShowQuitConfirmation(false);
  if (isAsking) return;
  const windows = getHubWindows();
  const focused = getFocusedHubWindow();
  const parent = windows.find((window) => window === focused) ?? windows[0];
  if (!parent) return;
  isAsking = true;
  const question = showBox(parent, {
    type: 'question',
    title: 'Confirm Quit',
    message: 'Are you sure you want to quit?',
    detail: 'There may be agents or background tasks running.',
    buttons: ['Cancel', 'Quit'],
    defaultId: QUIT_BUTTON,
    cancelId: 0,
  });
  const pressed = await question.finally(() => {
    isAsking = false;
  });
  if (pressed === QUIT_BUTTON) app.quit();
}

/**
 * Asks for an ordinary quit, once. The shell itself would die of the second signal, and a single key
 * press can reach the application by several ways.
 */
export function quitOnSignals(): void {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      if (!lifecycle.isQuitting) app.quit();
    });
  }
}

/** How long the language server may take to hear that the actuators go away. */
const GOODBYE_LIMIT_MS = 2000;

/** How long the main store may take to save its last changes. */
const SAVE_LIMIT_MS = 5000;

export interface RunningServices {
  store: StorageManager;
  languageServer: LanguageServerHost;
  flagSync: KestrowFlagSync | undefined;
  hostBridge: HostBridgeServerHandle | undefined;
  computerUse: typeof import('../computer/computerUse.ts') | undefined;
  actuators: typeof import('../actuator/mainClient.ts') | undefined;
  remote: RemoteWork | undefined;
  updater: AutoUpdater | undefined;
}

/** Brings everything down in order, then lets the shell quit. */
export async function runQuitSequence({
  store,
  languageServer,
  flagSync,
  hostBridge,
  computerUse,
  actuators,
  remote,
  updater,
}: RunningServices) {
  lifecycle.isQuitting = true;
  flagSync?.dispose();
  // A destroyed window reports no close, so its place is saved before.
  flushTrackedWindowState(getFocusedHubWindow());
  // Before their windows go, so that none of them tells of a lost connection.
  const sshEnded = remote?.end();
  for (const window of BaseWindow.getAllWindows()) {
    // One that lay over another has gone with it.
    if (!window.isDestroyed()) window.destroy();
  }
  await within(GOODBYE_LIMIT_MS, stopActuators(computerUse, actuators));
  await Promise.all([
    session.defaultSession
      .closeAllConnections()
      .catch(logged('Failed to close session connections:')),
    languageServer.killLanguageServer(),
    // What a page has changed last may still wait for the disk.
    within(SAVE_LIMIT_MS, store.saved()),
    closeAllBrowserSessions().catch(logged('Failed to close browser sessions:')),
    sshEnded?.catch(logged('Failed to close SSH connections:')),
  ]);
  // Last, since the language server is its only client.
  await hostBridge?.close().catch(logged('Failed to close host bridge server:'));
  await updater?.installAtQuit().catch(logged('Failed to install the update:'));
  if (!lifecycle.hasFailed) return app.quit();
  // An ordinary quit would report a success.
  startAgainIfWanted();
  app.exit(1);
}

/** Each says goodbye by itself, then their client. */
async function stopActuators(
  computerUse: RunningServices['computerUse'],
  actuators: RunningServices['actuators'],
): Promise<void> {
  await computerUse?.unregisterComputerUse().catch(logged('Failed to stop computer use:'));
  await actuators?.stopMainActuatorClient();
}

/** Starts the application again once it has ended, if somebody has asked for it or came meanwhile. */
export function startAgainIfWanted(): void {
  const { restartArguments, isUpdating } = lifecycle;
  lifecycle.restartArguments = undefined;
  if (!restartArguments || isUpdating) return;
  const scheme = protocolSchemeFor(app.getName());
  const isLink = (arg: string) => arg.startsWith(`${scheme}://`);
  const own = process.argv.slice(1).filter((arg) => !isLink(arg));
  const further = restartArguments.filter((arg) => !isLink(arg) && !own.includes(arg));
  // On Windows the shell refuses to start if anything follows a link.
  const args = [...own, ...further, ...restartArguments.filter(isLink).slice(-1)];
  console.log('Starting again, as somebody has asked for it.');
  // An AppImage takes all its files along when it ends, the shell's own means of a restart too.
  const { APPIMAGE } = process.env;
  if (APPIMAGE) restartAfterQuit(APPIMAGE, args);
  else app.relaunch({ args });
}

const logged = (text: string) => (error: unknown) => console.error(text, error);
