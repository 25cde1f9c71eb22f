import { app, BaseWindow, session } from 'electron';
import { closeAllBrowserSessions } from '../browserEngine/browserEngine.ts';
import type { KestrowFlagSync } from '../languageServer/flagSync.ts';
import type { LanguageServerHost } from '../languageServer/host.ts';
import type { HostBridgeServerHandle } from '../languageServer/hostBridge.ts';
import type { RemoteWork } from '../remote/hosts/remoteWork.ts';
import type { StorageManager } from '../store/storageManager.ts';
import { protocolSchemeFor } from '../util/deepLinkScheme.ts';
import { lifecycle } from '../util/lifecycle.ts';
import { unexpected } from '../util/unexpected.ts';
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

/** Asks the user whether to quit, in one box at a time. Without a window it does nothing. */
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
 * Quits in order on the first signal, and ignores further ones: one Ctrl+C can arrive as several. Electron itself
 * would end the process at the second one.
 */
export function quitOnSignals(): void {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.on(signal, () => {
      if (!lifecycle.isQuitting) app.quit();
    });
  }
}

/** Longest wait for the language server to take the actuators' sign-off. */
const GOODBYE_LIMIT_MS = 2000;

/** Longest wait for the main store and those of SSH hosts to save their last changes. */
const SAVE_LIMIT_MS = 5000;

interface RunningServices {
  store: StorageManager;
  languageServer: LanguageServerHost;
  flagSync: KestrowFlagSync | undefined;
  hostBridge: HostBridgeServerHandle | undefined;
  computerUse: typeof import('../computer/computerUse.ts') | undefined;
  actuators: typeof import('../actuator/mainClient.ts') | undefined;
  remote: RemoteWork | undefined;
  updater: AutoUpdater | undefined;
}

/** Ends everything in order, then lets Electron quit. */
export async function runQuitSequence(services: RunningServices): Promise<void> {
  lifecycle.isQuitting = true;
  try {
    await endServices(services);
  } catch (error) {
    // Without the quit, the application would run on unseen, and later starts would open no window.
    unexpected(error);
    lifecycle.hasFailed = true;
  }
  if (!lifecycle.hasFailed) return app.quit();
  // `app.quit` would end with exit code 0.
  startAgainIfWanted();
  app.exit(1);
}

/**
 * The steps of the quit. One that may hang has a time limit, and one that may fail catches its error, so that the
 * others still happen.
 */
async function endServices({
  store,
  languageServer,
  flagSync,
  hostBridge,
  computerUse,
  actuators,
  remote,
  updater,
}: RunningServices): Promise<void> {
  flagSync?.dispose();
  // A destroyed window emits no "close", on which its geometry would be saved.
  flushTrackedWindowState(getFocusedHubWindow());
  // Begins before the windows go, so that no SSH window reports a lost connection.
  const sshEnded = remote?.dispose();
  for (const window of BaseWindow.getAllWindows()) {
    // A child window has been destroyed with its parent.
    if (!window.isDestroyed()) window.destroy();
  }
  await within(GOODBYE_LIMIT_MS, stopActuators(computerUse, actuators));
  await Promise.all([
    session.defaultSession
      .closeAllConnections()
      .catch(logged('Failed to close session connections:')),
    languageServer.killLanguageServer(),
    closeAllBrowserSessions().catch(logged('Failed to close browser sessions:')),
    sshEnded?.catch(logged('Failed to close SSH connections:')),
  ]);
  // Asked last, as changes that a page sent just before its window closed may arrive meanwhile.
  await within(SAVE_LIMIT_MS, Promise.all([store.saved(), remote?.saved()]));
  // Closed after the language server, its only client.
  await hostBridge?.close().catch(logged('Failed to close host bridge server:'));
  await updater?.installAtQuit().catch(logged('Failed to install the update:'));
}

/** Signs computer use off from the language server, then all other actuators. */
async function stopActuators(
  computerUse: RunningServices['computerUse'],
  actuators: RunningServices['actuators'],
): Promise<void> {
  await computerUse?.unregisterComputerUse().catch(logged('Failed to stop computer use:'));
  await actuators?.stopMainActuatorClient();
}

/** Has the application start again after this quit, if a second launch, a link or a window asked for it meanwhile. */
export function startAgainIfWanted(): void {
  const { restartArguments, isUpdating } = lifecycle;
  lifecycle.restartArguments = undefined;
  if (!restartArguments || isUpdating) return;
  const scheme = protocolSchemeFor(app.getName());
  const isLink = (arg: string) => arg.startsWith(`${scheme}://`);
  const own = process.argv.slice(1).filter((arg) => !isLink(arg));
  const further = restartArguments.filter((arg) => !isLink(arg) && !own.includes(arg));
  // On Windows, Electron refuses to start if anything follows a deep link.
  const args = [...own, ...further, ...restartArguments.filter(isLink).slice(-1)];
  console.log('Starting again after this quit.');
  // `app.relaunch` needs a helper program, which is gone once the AppImage is unmounted.
  const { APPIMAGE } = process.env;
  if (APPIMAGE) restartAfterQuit(APPIMAGE, args);
  else app.relaunch({ args });
}

const logged = (text: string) => (error: unknown) => console.error(text, error);
