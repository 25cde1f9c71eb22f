import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { App } from 'electron';
import type { AppUpdater, UpdateCheckResult } from 'electron-updater';

/** The members of `electron-updater` that the application uses. */
export interface UpdateClient {
  on: AppUpdater['on'];
  checkForUpdates(): Promise<UpdateCheckResult | null>;
  quitAndInstall(isSilent: boolean, isForceRunAfter: boolean): void;
  autoInstallOnAppQuit: boolean;
  /** The downloaded installer. */
  readonly installerPath: string | null;
  /** Whether the installer was started. Undefined on macOS. */
  readonly quitAndInstallCalled?: boolean;
}

interface UpdateClientOptions {
  app: Pick<App, 'isPackaged' | 'getVersion' | 'getAppPath'>;
  headless: boolean;
  platform?: NodeJS.Platform;
}

/** Loads and configures the library. Called at the first check, since that takes a tenth of a second. */
export async function loadUpdateClient(options: UpdateClientOptions): Promise<UpdateClient> {
  const { app, headless, platform = process.platform } = options;
  const { autoUpdater } = (await import('electron-updater')).default;
  const windows = platform === 'win32';
  // A run from the sources checks for updates only if the developer has configured a feed.
  autoUpdater.forceDevUpdateConfig =
    !app.isPackaged && existsSync(join(app.getAppPath(), 'dev-app-update.yml'));
  autoUpdater.channel = windows ? `latest-${process.arch}-win` : `latest-${process.arch}`;
  // Setting a channel has turned this on.
  autoUpdater.allowDowngrade = false;
  autoUpdater.disableWebInstaller = windows;
  autoUpdater.disableDifferentialDownload = windows;
  autoUpdater.requestHeaders = { 'x-app-version': app.getVersion() };
  autoUpdater.autoDownload = true;
  // On Windows, a system shutdown could interrupt the installer and leave no application at all. Headless runs
  // install updates as soon as they are downloaded. For an AppImage the library deletes the old file before the new
  // one is in place, so `AutoUpdater.installAtQuit` replaces it instead.
  autoUpdater.autoInstallOnAppQuit =
    app.isPackaged && !windows && !headless && !process.env.APPIMAGE;
  // The library declares two of these members as protected.
  return autoUpdater as unknown as UpdateClient;
}
