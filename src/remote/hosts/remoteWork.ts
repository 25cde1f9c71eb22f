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
import { removeLeftPrivateDirs } from '../privateDir.ts';
import { openRemoteUrl } from './hardening/remoteWindow.ts';
import { HostStores, type HostStoresOptions } from './hostStores.ts';
import { registerSshBridgeIpc } from './picker/sshBridgeIpc.ts';
import { RemoteManager } from './remoteManager.ts';
import { SshWindowRestore } from './restore/sshWindowRestore.ts';

const SSH_HOST_SWITCH = '--ssh-host=';
const FIRST_PAGE_LIMIT_MS = 5000;

interface RemoteWorkOptions extends Pick<HostStoresOptions, 'publish'> {
  mainStore: StorageManager;
  openLocalWindow: () => void;
  /** It would cover a question about a host. */
  closeContextMenu: (window: HubWindow) => void;
}

/** The way from the rest of the application to its SSH hosts: start-up, quit, and what other parts ask. */
export class RemoteWork {
  /** For the pages of their windows. */
  readonly services: RemoteServices;
  readonly #manager: RemoteManager;
  readonly #stores: HostStores;
  /** Without a display there are no windows to come back. */
  readonly #restore = HEADLESS ? undefined : new SshWindowRestore(getSshWindowsPath());

  constructor({ mainStore, publish, openLocalWindow, closeContextMenu }: RemoteWorkOptions) {
    const manager = new RemoteManager({
      mainStore,
      appVersion: app.getVersion(),
      isForemark: isForemarkBuild(),
      openLocalWindow,
      onWindowOpened: (window, host) => this.#restore?.track(window, host),
    });
    // On macOS such a quit closes the windows before it begins.
    autoUpdater.on('before-quit-for-update', () => this.#restore?.freezeForUpdate());
    registerSshBridgeIpc(manager);
    void removeLeftPrivateDirs(app.getPath('userData'));
    const { hostQuestions } = manager.questions;
    hostQuestions.onBeforeAsk(closeContextMenu);
    const hostStores = new HostStores({ folder: app.getPath('userData'), mainStore, publish });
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

  /** Whether a link of the application's own belongs to a host's sign-in. */
  takeSignInReturn(link: string): boolean {
    return this.#manager.takeSignInReturn(link);
  }

  /**
   * Brings the windows of the last run back, and opens the host that this start asks for. All of them
   * stay behind the local window if that has something to show.
   */
  async openFirstWindows(args: readonly string[], { inactive }: { inactive: boolean }) {
    // Twenty windows at once would hold up the one that the user waits for.
    const firstPage = getHubWebContents(getLocalHubPageWindows()[0]);
    if (firstPage) await within(FIRST_PAGE_LIMIT_MS, once(firstPage, 'did-finish-load'));
    if (lifecycle.isQuitting) return;
    const reopened = this.#reopenWindows(inactive);
    this.openFromArguments(args);
    await reopened;
  }

  /** Opens the host that a command line names, if any. */
  openFromArguments(args: readonly string[]): void {
    const host = args.find((arg) => arg.startsWith(SSH_HOST_SWITCH));
    const name = host?.slice(SSH_HOST_SWITCH.length).trim();
    if (!name) return;
    if (HEADLESS) return console.log('[SSH] Ignoring --ssh-host: this Hub is headless.');
    const [parent] = getLocalHubPageWindows();
    if (parent) void this.#manager.openFromCommandLine(name, parent);
  }

  /** Keeps the list of open windows and ends all connections. To be called before the windows go. */
  end(): Promise<void> {
    this.#restore?.freeze();
    return this.#manager.disposeAll();
  }

  /** Done once the stores of all hosts have saved what their pages have changed so far. */
  saved(): Promise<void> {
    return this.#stores.saved();
  }

  async #reopenWindows(inactive: boolean): Promise<void> {
    const reopen = (saved: Parameters<RemoteManager['restoreWindow']>[0]): BrowserWindow =>
      this.#manager.restoreWindow(saved, { inactive });
    await this.#restore?.restore(reopen, { focus: !inactive });
    // Windows lie above the earlier ones also without the focus.
    if (inactive) getLocalHubPageWindows()[0]?.show();
  }
}
