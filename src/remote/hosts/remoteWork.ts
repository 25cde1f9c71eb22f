import { app, autoUpdater, type BrowserWindow } from 'electron';
import type { StorageManager } from '../../store/storageManager.ts';
import { isForemarkBuild } from '../../util/edition.ts';
import { getSshWindowsPath } from '../../util/paths.ts';
import { HEADLESS } from '../../util/runMode.ts';
import type { RemoteServices } from '../../windows/ipc/registerIpcHandlers.ts';
import { getLocalHubPageWindows, type HubWindow } from '../../windows/registry.ts';
import { openRemoteUrl } from './hardening/remoteWindow.ts';
import { HostStores, type HostStoresOptions } from './hostStores.ts';
import { RemoteManager } from './remoteManager.ts';
import { SshWindowRestore } from './restore/sshWindowRestore.ts';
import { registerSshBridgeIpc } from './sshBridgeIpc.ts';

const SSH_HOST_SWITCH = '--ssh-host=';

interface RemoteWorkOptions extends Pick<HostStoresOptions, 'publish'> {
  mainStore: StorageManager;
  openLocalWindow: () => void;
  /** It would cover a question about a host. */
  closeContextMenu: (window: HubWindow) => void;
}

/** All that the rest of the application has to do with SSH hosts. */
export class RemoteWork {
  /** For the pages of their windows. */
  readonly services: RemoteServices;
  readonly #manager: RemoteManager;
  /** Without a display there are no windows to come back. */
  readonly #restore = HEADLESS ? undefined : new SshWindowRestore(getSshWindowsPath());

  constructor({ mainStore, publish, openLocalWindow, closeContextMenu }: RemoteWorkOptions) {
    const manager = new RemoteManager({
      mainStorage: mainStore,
      appVersion: app.getVersion(),
      isForemark: isForemarkBuild(),
      openLocalWindow,
      onWindowOpened: (window, host) => this.#restore?.track(window, host),
    });
    // On macOS such a quit closes the windows before it begins.
    autoUpdater.on('before-quit-for-update', () => this.#restore?.freezeForUpdate());
    registerSshBridgeIpc(manager);
    const { hostQuestions } = manager.questions;
    hostQuestions.onBeforeAsk(closeContextMenu);
    const hostStores = new HostStores({ folder: app.getPath('userData'), mainStore, publish });
    this.#manager = manager;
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

  /** Brings the windows of the last run back; behind the local one if that has something to show. */
  async reopenWindows({ inactive }: { inactive: boolean }): Promise<void> {
    const reopen = (saved: Parameters<RemoteManager['restoreWindow']>[0]): BrowserWindow =>
      this.#manager.restoreWindow(saved, { inactive });
    await this.#restore?.restore(reopen, { focus: !inactive });
    // Windows lie above the earlier ones also without the focus.
    if (inactive) getLocalHubPageWindows()[0]?.show();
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
}
