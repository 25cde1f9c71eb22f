import { once } from 'node:events';
import { app, autoUpdater, type BrowserWindow } from 'electron';
import type { StorageManager } from '../../store/storageManager.ts';
import { isForemarkBuild } from '../../util/edition.ts';
import { lifecycle } from '../../util/lifecycle.ts';
import { getSshWindowsPath } from '../../util/paths.ts';
import { HEADLESS } from '../../util/runMode.ts';
import { within } from '../../util/within.ts';
import type { RemoteServices } from '../../windows/ipc/registerIpcHandlers.ts';
import {
  getHubWebContents,
  getLocalHubPageWindows,
  type HubWindow,
} from '../../windows/registry.ts';
import { removeLeftoverPrivateDirs } from '../privateDir.ts';
import { openRemoteUrl } from './hardening/remoteWindow.ts';
import { HostStores } from './hostStores.ts';
import { registerSshBridgeIpc } from './picker/sshBridgeIpc.ts';
import { RemoteManager } from './remoteManager.ts';
import { SshWindowRestore } from './restore/sshWindowRestore.ts';

const SSH_HOST_SWITCH = '--ssh-host=';
const FIRST_PAGE_LIMIT_MS = 5000;

interface RemoteWorkOptions {
  mainStore: StorageManager;
  openLocalWindow: () => void;
  /** Closes the context menu of a window, which would cover a question about a host. */
  closeContextMenu: (window: HubWindow) => void;
}

/** Connects the work with SSH hosts to the rest of the application: start-up, quit, command line and Hub pages. */
export class RemoteWork {
  /** What the IPC handlers of Hub pages need to know of SSH hosts. */
  readonly services: RemoteServices;
  readonly #manager: RemoteManager;
  readonly #stores: HostStores;
  /** Reopens SSH windows at the next start. Without a display there are none. */
  readonly #restore = HEADLESS ? undefined : new SshWindowRestore(getSshWindowsPath());

  constructor({ mainStore, openLocalWindow, closeContextMenu }: RemoteWorkOptions) {
    const manager = new RemoteManager({
      mainStore,
      appVersion: app.getVersion(),
      isForemark: isForemarkBuild(),
      openLocalWindow,
      onWindowOpened: (window, host) => this.#restore?.track(window, host),
    });
    // On macOS, the quit for an update closes the windows before `before-quit` comes.
    autoUpdater.on('before-quit-for-update', () => this.#restore?.freezeForUpdate());
    registerSshBridgeIpc(manager);
    void removeLeftoverPrivateDirs(app.getPath('userData'));
    const { hostQuestions } = manager.questions;
    hostQuestions.onBeforeAsk(closeContextMenu);
    const hostStores = new HostStores({ folder: app.getPath('userData'), mainStore });
    this.#manager = manager;
    this.#stores = hostStores;
    this.services = {
      resolveStorage: (sender) => hostStores.forSender(sender),
      hostQuestionBusy: (window) => hostQuestions.isBusy(window),
      sidecarRoutesFor: (sender) => manager.sidecarRoutesFor(sender),
      openRemoteUrl: (sender, url) =>
        openRemoteUrl(url, (link) => manager.openUrlFrom(sender, link)),
    };
  }

  /** If a deep link ends a sign-in of an SSH host, brings that host's window to the front and returns true. */
  takeSignInReturn(link: string): boolean {
    return this.#manager.takeSignInReturn(link);
  }

  /**
   * Reopens the SSH windows of the last run, and connects to the host of a `--ssh-host` switch. With `inactive`, they
   * open behind the local window.
   */
  async openFirstWindows(args: readonly string[], { inactive }: { inactive: boolean }) {
    // Reopening twenty windows would delay the local one, which the user waits for.
    const firstPage = getHubWebContents(getLocalHubPageWindows()[0]);
    if (firstPage) await within(FIRST_PAGE_LIMIT_MS, once(firstPage, 'did-finish-load'));
    if (lifecycle.isQuitting) return;
    const reopened = this.#reopenWindows(inactive);
    this.openFromArguments(args);
    await reopened;
  }

  /**
   * Connects to the host of a `--ssh-host` switch, if there is one. Needs an open local window, on which ssh's prompts
   * and errors show.
   */
  openFromArguments(args: readonly string[]): void {
    const host = args.find((arg) => arg.startsWith(SSH_HOST_SWITCH));
    const name = host?.slice(SSH_HOST_SWITCH.length).trim();
    if (!name) return;
    if (HEADLESS) return console.log('[SSH] Ignoring --ssh-host: this Hub is headless.');
    const [parent] = getLocalHubPageWindows();
    if (parent) void this.#manager.openFromCommandLine(name, parent);
  }

  /** Saves which SSH windows are open, and closes all connections. Call it before the windows are destroyed. */
  dispose(): Promise<void> {
    this.#restore?.freeze();
    return this.#manager.disposeAll();
  }

  /** Resolves once everything is on the disk that hosts' pages have stored so far. */
  saved(): Promise<void> {
    return this.#stores.saved();
  }

  async #reopenWindows(inactive: boolean): Promise<void> {
    const reopen = (saved: Parameters<RemoteManager['restoreWindow']>[0]): BrowserWindow =>
      this.#manager.restoreWindow(saved, { inactive });
    await this.#restore?.restore(reopen, { focus: !inactive });
    // New windows lie on top, even without the focus.
    if (inactive) getLocalHubPageWindows()[0]?.show();
  }
}
