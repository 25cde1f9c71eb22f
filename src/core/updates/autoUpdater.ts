import type { App } from 'electron';
import { SettingKey, type SettingsService } from '../../store/settingsService.ts';
import { lifecycle } from '../../util/lifecycle.ts';
import { layOutUpdate, removeAbandonedUpdates, restartAfterQuit } from './restartAfterQuit.ts';
import { loadUpdateClient, type UpdateClient } from './updateClient.ts';
import type { UpdateDisplay } from './updateDisplay.ts';
import {
  MenuUpdateStep,
  UPDATE_PENDING_STATES,
  UpdateState,
  type UpdateStatus,
} from './updateState.ts';

export const INITIAL_CHECK_DELAY_MS = 10_000;
export const CHECK_INTERVAL_MS = 60 * 60 * 1000;
/** Environment variable by which a restarted application knows which version it was restarted for. */
const TRIED_UPDATE = 'VMR_TRIED_UPDATE';
const HEADLESS_SWITCHES = [
  '--ozone-platform=headless',
  '--headless',
  '--disable-gpu',
  '--no-sandbox',
];
/** Packages that Linux's package manager installs. Any other download is the executable itself. */
const SYSTEM_PACKAGE = /\.(deb|rpm|pacman)$/;

export interface AutoUpdaterOptions {
  app: Pick<App, 'isPackaged' | 'getVersion' | 'getAppPath' | 'quit'>;
  /** Path of the application's executable, which an update replaces on Linux. */
  executable: string;
  headless: boolean;
  settingsService: Pick<SettingsService, 'getSetting' | 'onSettingChanged'>;
  display: UpdateDisplay;
  /** Stopped for an installation on Windows, which can't replace the files of running programs. */
  languageServer: { stop(): Promise<void>; restart(): Promise<void> };
  platform?: NodeJS.Platform;
  loadClient?: () => Promise<UpdateClient>;
}

/** Finds, downloads and installs updates, and tells users and the language server about their progress. */
export class AutoUpdater {
  /** What a click on the menu's update item does, by the label that the item has then. */
  readonly updateActions: Readonly<Partial<Record<string, () => void>>> = {
    [MenuUpdateStep.CheckForUpdates]: () => void this.checkForUpdates(true),
    [MenuUpdateStep.RestartToUpdate]: () => this.#restartIntoUpdate(),
  };

  readonly #options: AutoUpdaterOptions;
  readonly #platform: NodeJS.Platform;
  #client: Promise<UpdateClient> | undefined;
  #lastState: UpdateStatus = { type: UpdateState.Idle };
  /** The user has asked for the running check, and wants to hear its result even if there is no update. */
  #isManualCheck = false;
  #installingUpdate = false;
  #updaterInitialized = false;
  #checkTimer: NodeJS.Timeout | undefined;

  constructor(options: AutoUpdaterOptions) {
    this.#options = options;
    this.#platform = options.platform ?? process.platform;
  }

  /** Begins the regular checks, unless the user has turned them off. */
  initAutoUpdater(): void {
    const { app, executable, settingsService } = this.#options;
    const key = SettingKey.AUTO_CHECK_FOR_UPDATES;
    this.#updaterInitialized = true;
    if (app.isPackaged) void removeAbandonedUpdates(executable);
    setTimeout(async () => {
      this.setAutoUpdateChecking(await settingsService.getSetting(key));
    }, INITIAL_CHECK_DELAY_MS);
    settingsService.onSettingChanged(key, (enabled) => this.setAutoUpdateChecking(enabled));
  }

  setAutoUpdateChecking(enabled: boolean): void {
    if (!this.#updaterInitialized) return;
    if (!enabled) {
      console.log('[AutoUpdater] Stopping auto update checks');
      clearInterval(this.#checkTimer);
      this.#checkTimer = undefined;
    } else if (!this.#checkTimer) {
      console.log('[AutoUpdater] Starting auto update checks');
      void this.checkForUpdates();
      this.#checkTimer = setInterval(() => void this.checkForUpdates(), CHECK_INTERVAL_MS);
    }
  }

  /** Never rejects. Results and errors come as events of the client. */
  async checkForUpdates(isManual = false): Promise<void> {
    this.#isManualCheck = isManual;
    try {
      const client = await this.#getClient();
      const result = await client.checkForUpdates();
      // The client emits an "error" event for a failed download.
      result?.downloadPromise?.catch(() => {});
      // In a run from the sources the client doesn't check, and emits no event.
      if (!result) this.#endManualCheck();
    } catch (error) {
      console.error('[AutoUpdater] Failed to check for updates:', messageOf(error));
    }
  }

  async quitAndInstall(isSilent = false): Promise<void> {
    if (!this.#canInstall()) return;
    const client = await this.#getClient();
    if (this.#installingUpdate) return;
    const { installerPath } = client;
    if (this.#platform === 'linux' && installerPath && !SYSTEM_PACKAGE.test(installerPath)) {
      return this.#replaceExecutable(client, installerPath);
    }
    const install = () => {
      client.quitAndInstall(isSilent, true);
      lifecycle.isUpdating = client.quitAndInstallCalled !== false;
    };
    if (this.#platform !== 'win32' || !installerPath) return install();
    const { languageServer } = this.#options;
    this.#installingUpdate = true;
    try {
      // On Windows the installer starts before the application has quit.
      await languageServer.stop();
      install();
    } finally {
      if (!client.quitAndInstallCalled) {
        this.#installingUpdate = false;
        await languageServer.restart();
      }
    }
  }

  async #replaceExecutable(client: UpdateClient, downloadedFile: string): Promise<void> {
    const { app, executable, headless, display } = this.#options;
    this.#installingUpdate = true;
    try {
      await layOutUpdate(downloadedFile, executable);
    } catch (error) {
      this.#installingUpdate = false;
      delete process.env[TRIED_UPDATE];
      if (!headless) display.sayNotInstalled(messageOf(error));
      throw error;
    }
    // The client would start the new version at once. That would quit, as the old one still runs.
    client.autoInstallOnAppQuit = false;
    lifecycle.isUpdating = true;
    if (headless) console.log('[AutoUpdater] Headless mode: Scheduling post-quit restart.');
    restartAfterQuit(executable, headless ? HEADLESS_SWITCHES : []);
    app.quit();
  }

  /** Replaces an AppImage at the quit, so that the next start runs the new version. */
  async installAtQuit(): Promise<void> {
    const { app, executable } = this.#options;
    if (!process.env.APPIMAGE || !app.isPackaged || this.#installingUpdate) return;
    const installerPath = (await this.#client)?.installerPath;
    if (installerPath) await layOutUpdate(installerPath, executable, { replaceNow: true });
  }

  getLastState(): UpdateStatus {
    return this.#lastState;
  }

  broadcastState(state: UpdateStatus): void {
    this.#lastState = state;
    this.#options.display.pushState(state);
  }

  /** The last known state. Never starts a check, since the language server may ask often. */
  getHostUpdateStatus() {
    const { type, update } = this.#lastState;
    const currentVersion = this.#options.app.getVersion();
    const updateAvailable = UPDATE_PENDING_STATES.includes(type) && update !== undefined;
    return {
      currentVersion,
      latestVersion: updateAvailable ? update.version : currentVersion,
      updateAvailable,
    };
  }

  /** Does the next step of an update for the language server. Returns false if it can't be installed. */
  applyHostUpdate(): boolean {
    switch (this.#lastState.type) {
      case UpdateState.Ready:
        if (!this.#canInstall()) return false;
        this.#restartIntoUpdate();
        return true;
      case UpdateState.AvailableForDownload:
      case UpdateState.Downloading:
        console.log('[AutoUpdater] Update already in progress.');
        return true;
      case UpdateState.CheckingForUpdates:
        return true;
      default:
        void this.checkForUpdates();
        return true;
    }
  }

  #canInstall(): boolean {
    const { isPackaged } = this.#options.app;
    if (!isPackaged) {
      console.log('[AutoUpdater] Skipping quitAndInstall (requires a packaged app).');
    }
    return isPackaged;
  }

  #restartIntoUpdate(isSilent = false): void {
    this.quitAndInstall(isSilent).catch((error) => {
      console.error('[AutoUpdater] Failed to install the update:', messageOf(error));
    });
  }

  #getClient(): Promise<UpdateClient> {
    const { loadClient = () => loadUpdateClient(this.#options) } = this.#options;
    this.#client ??= loadClient().then((client) => {
      this.#follow(client);
      return client;
    });
    return this.#client;
  }

  #follow(client: UpdateClient): void {
    client.on('checking-for-update', () => {
      console.log('[AutoUpdater] Checking for update…');
      this.#show(MenuUpdateStep.CheckingForUpdates, UpdateState.CheckingForUpdates);
    });
    client.on('update-available', ({ version }) => {
      console.log(`[AutoUpdater] Update available: ${version}`);
      this.#isManualCheck = false;
      this.#show(MenuUpdateStep.DownloadingUpdate, UpdateState.AvailableForDownload, version);
    });
    client.on('update-not-available', ({ version }) => {
      console.log(`[AutoUpdater] Up to date (${version})`);
      this.#show(MenuUpdateStep.CheckForUpdates, UpdateState.Idle);
      this.#endManualCheck();
    });
    client.on('download-progress', () => {
      this.#show(MenuUpdateStep.DownloadingUpdate, UpdateState.Downloading);
    });
    client.on('update-downloaded', ({ version }) => {
      console.log(`[AutoUpdater] Update downloaded: ${version}`);
      if (this.#options.headless) this.#installHeadless(version);
      else this.#show(MenuUpdateStep.RestartToUpdate, UpdateState.Ready, version);
    });
    client.on('error', (error) => {
      console.error('[AutoUpdater] Error:', messageOf(error));
      this.#isManualCheck = false;
      this.#show(MenuUpdateStep.CheckForUpdates, UpdateState.Idle);
    });
  }

  #endManualCheck(): void {
    if (this.#isManualCheck && !this.#options.headless) this.#options.display.sayUpToDate();
    this.#isManualCheck = false;
  }

  #show(step: MenuUpdateStep, type: UpdateState, version?: string): void {
    this.broadcastState(version === undefined ? { type } : { type, update: { version } });
    this.#options.display.showMenuStep(step, step in this.updateActions);
  }

  #installHeadless(version: string): void {
    if (!this.#options.app.isPackaged) {
      console.log('[AutoUpdater] Headless mode: Skipping quitAndInstall (not packaged).');
    } else if (process.env[TRIED_UPDATE] === version) {
      // Another try would restart the application again and again.
      console.error(`[AutoUpdater] Keeping this version: ${version} didn't take its place.`);
    } else {
      process.env[TRIED_UPDATE] = version;
      this.#restartIntoUpdate(true);
    }
  }
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
