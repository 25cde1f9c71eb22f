import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { App } from 'electron';
import type { AppUpdater, UpdateCheckResult } from 'electron-updater';

/** What the application needs of the library that finds, downloads and installs updates. */
export interface UpdateClient {
  on: AppUpdater['on'];
  checkForUpdates(): Promise<UpdateCheckResult | null>;
  quitAndInstall(isSilent: boolean, isForceRunAfter: boolean): void;
  autoInstallOnAppQuit: boolean;
  /** The downloaded installer. */
  readonly installerPath: string | null;
  /** Whether the installer was started; macOS doesn't tell. */
  readonly quitAndInstallCalled?: boolean;
}

export interface UpdateClientOptions {
  app: Pick<App, 'isPackaged' | 'getVersion' | 'getAppPath'>;
  headless: boolean;
  platform?: NodeJS.Platform;
}

/** The library takes a tenth of a second to load, so nobody waits for it before a first check. */
export async function loadUpdateClient(options: UpdateClientOptions): Promise<UpdateClient> {
  const { app, headless, platform = process.platform } = options;
  const { autoUpdater } = (await import('electron-updater')).default;
  const windows = platform === 'win32';
  // From the sources there is only the feed that a developer names, if any.
  autoUpdater.forceDevUpdateConfig =
    !app.isPackaged && existsSync(join(app.getAppPath(), 'dev-app-update.yml'));
  autoUpdater.channel = windows ? `latest-${process.arch}-win` : `latest-${process.arch}`;
  // Setting a channel allows it.
  autoUpdater.allowDowngrade = false;
  autoUpdater.disableWebInstaller = windows;
  autoUpdater.disableDifferentialDownload = windows;
  autoUpdater.requestHeaders = { 'x-app-version': app.getVersion() };
  autoUpdater.autoDownload = true;
  // A silent installer started by a quit can be cut off by a system shutdown, which on Windows
  // costs the whole installation. Without a display updates are installed as soon as they arrive.
  // The library deletes an AppImage before it has the new one in its place: `installAtQuit` does without.
  autoUpdater.autoInstallOnAppQuit =
    app.isPackaged && !windows && !headless && !process.env.APPIMAGE;
  // Two members are declared for the library's own subclasses only.
  return autoUpdater as unknown as UpdateClient;
}
