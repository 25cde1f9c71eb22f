/** The whole application in order: what is fixed before the shell is ready, the start-up, the quit. */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { app, BaseWindow, powerSaveBlocker, session, shell } from 'electron';
import { buildLsRestartWindowUrl } from '../languageServer/bootstrapToken.ts';
import { setupLocalCertTrust } from '../languageServer/certificateCheck.ts';
import { LanguageServerHost } from '../languageServer/host.ts';
import { findLsBinary, getLsCL } from '../languageServer/lsBinary.ts';
import { redactUrlTokens } from '../languageServer/redaction.ts';
import { DEFAULTS, SettingKey, SettingsService } from '../store/settingsService.ts';
import { SleepBlocker } from '../store/sleepBlocker.ts';
import { StorageManager } from '../store/storageManager.ts';
import {
  getActivePortFilePath,
  getAppDataDirName,
  getAppStoragePath,
  getLsLogPath,
} from '../util/paths.ts';
import {
  DYNAMIC_PORT,
  isDevelopmentHost,
  PRODUCT_DISPLAY_NAME,
  WINDOW_ORIGIN,
} from '../util/product.ts';
import { DEV_URL, HEADLESS } from '../util/runMode.ts';
import { createWindow, showOrCreateWindow } from '../windows/hubWindow.ts';
import { loadHubWindowUrl } from '../windows/pageLoading.ts';
import { getHubWebContents, getHubWindows, getLocalHubPageWindows } from '../windows/registry.ts';
import { removeStaleActivePortFile, tightenActivePortPermissions } from './activePortFile.ts';
import { lifecycle } from './lifecycle.ts';
import { logFilePath, writeLogFile } from './log.ts';
import { mainStoreScope } from './mainStoreScope.ts';
import { publishToHubPages } from './publishToHubPages.ts';
import { runQuitSequence } from './quit.ts';
import { reportAndQuit, StartupFailure } from './startupFailure.ts';

if (!app.requestSingleInstanceLock()) {
  app.quit();
  process.exit(0);
}

const RULE = '='.repeat(60);

const appFacts = {
  version: app.getVersion(),
  isPackaged: !isDevelopmentHost(),
  resourcesDir: process.resourcesPath,
  projectDir: app.isPackaged ? dirname(app.getAppPath()) : app.getAppPath(),
  userDataDir: app.getPath('userData'),
  appDataDirName: getAppDataDirName(),
  lsLogPath: getLsLogPath(),
  ...(app.commandLine.hasSwitch('remote-debugging-port') && {
    activePortFile: getActivePortFilePath(),
  }),
};
const lsBinary = findLsBinary(appFacts);
const languageServer = new LanguageServerHost({
  app: appFacts,
  lsBinary,
  openUrl: (url) => void shell.openExternal(url),
});

const store = new StorageManager({
  storagePath: getAppStoragePath(),
  defaults: DEFAULTS,
  publish: publishToHubPages({ getHubWindows, getHubWebContents }, mainStoreScope),
});
let settings: SettingsService;

if (!DEV_URL) languageServer.prefetchShellEnv();
setEngineSwitches();

app.on('second-instance', () => {
  if (HEADLESS || !lifecycle.hasStartedMainApplication) return;
  showOrCreateWindow();
  app.focus({ steal: true });
});
app.whenReady().then(startUp).catch(endStartUp);
app.on('window-all-closed', async () => {
  // The quit destroys the windows itself, and a start-up may close its own.
  if (lifecycle.isQuitting || !lifecycle.hasStartedMainApplication) return;
  if (await settings.getSetting(SettingKey.RUN_IN_BACKGROUND)) return;
  // One may have opened meanwhile.
  if (!lifecycle.isQuitting && BaseWindow.getAllWindows().length === 0) app.quit();
});
app.on('before-quit', (event) => {
  if (lifecycle.isQuitting) return;
  event.preventDefault();
  void runQuitSequence(languageServer);
});

function setEngineSwitches(): void {
  const { commandLine } = app;
  if (HEADLESS) {
    commandLine.appendSwitch('ozone-platform', 'headless');
    for (const name of ['headless', 'disable-gpu', 'no-sandbox']) commandLine.appendSwitch(name);
  }
  commandLine.appendSwitch('disable-blink-features', 'AutomationControlled');
  // Hidden tabs lie under an opaque view and must still paint, so that they can be captured.
  commandLine.appendSwitch('disable-features', 'FedCm,CalculateNativeWinOcclusion');
  commandLine.appendSwitch('disable-backgrounding-occluded-windows');
}

async function startUp(): Promise<void> {
  writeLogFile();
  protectDebuggingPort();
  settings = new SettingsService({
    storageManager: store,
    sleepBlocker: new SleepBlocker(powerSaveBlocker),
  });
  showAboutPanel();
  if (DEV_URL) {
    console.log(`Starting in dev mode with URL: ${redactUrlTokens(DEV_URL)}`);
    createWindow(DEV_URL, store);
    lifecycle.hasStartedMainApplication = true;
    return;
  }
  requireLanguageServer();
  console.log(`Starting app (v${app.getVersion()}) with dynamic port…`);
  if (lifecycle.isQuitting) return;
  const port = await startLanguageServer(randomUUID());
  const hubUrl = `${WINDOW_ORIGIN}:${port}/`;
  printBanner(hubUrl);
  if (!HEADLESS) createWindow(hubUrl, store);
  lifecycle.hasStartedMainApplication = true;
}

/** A start-up that failed without anything to show for it would only hold the lock. */
function endStartUp(error: unknown): void {
  if (error instanceof StartupFailure) return reportAndQuit(error);
  console.error('The start-up failed:', error);
  const isOfUse = languageServer.getLsPort() > 0 || getLocalHubPageWindows().length > 0;
  if (isOfUse) lifecycle.hasStartedMainApplication = true;
  else reportAndQuit(new StartupFailure('Startup failed', (error as Error).message));
}

function protectDebuggingPort(): void {
  const file = getActivePortFilePath();
  if (!app.commandLine.hasSwitch('remote-debugging-port')) removeStaleActivePortFile(file);
  tightenActivePortPermissions(app.getPath('userData'), file);
}

function showAboutPanel(): void {
  const applicationName = PRODUCT_DISPLAY_NAME;
  const applicationVersion = app.getVersion();
  app.setAboutPanelOptions({ applicationName, applicationVersion });
  // Not waited for: it runs the server's executable.
  void getLsCL(lsBinary).then((version) => {
    if (version) app.setAboutPanelOptions({ applicationName, applicationVersion, version });
  });
}

function requireLanguageServer(): void {
  if (existsSync(lsBinary)) return;
  const hint = 'Name its executable in PARLUNE_LANGUAGE_SERVER_BIN, or put it there.';
  throw new StartupFailure(
    'Binary not found',
    `Quorvane language server not found at:\n${lsBinary}\n\n${hint}`,
  );
}

async function startLanguageServer(csrfToken: string): Promise<number> {
  const port = Number(process.env.TARROW_LS_PORT) || DYNAMIC_PORT;
  const options = { headless: HEADLESS, onPortChanged: moveToPort };
  try {
    const handle = await languageServer.startAndMonitorLanguageServer(port, csrfToken, options);
    return handle.port;
  } catch (error) {
    const { message } = error as Error;
    throw new StartupFailure('Startup failed', message, `Startup failed: ${message}`);
  }
}

/** Moves all that talks to the language server to the port that it has now. */
function moveToPort(port: number): void {
  const base = `${WINDOW_ORIGIN}:${port}`;
  console.log(`[Auto-Restart] Port changed! Reloading all windows with URL: ${base}/`);
  setupLocalCertTrust(session.defaultSession);
  if (HEADLESS) return;
  for (const window of getLocalHubPageWindows()) {
    const url = buildLsRestartWindowUrl(getHubWebContents(window)?.getURL() ?? '', base);
    if (url) void loadHubWindowUrl(window, url);
  }
}

function printBanner(hubUrl: string): void {
  const lines = [
    `  Local:       ${hubUrl}`,
    `  LS Logs:     ${getLsLogPath()}`,
    `  App Logs:    ${logFilePath()}`,
  ];
  console.log(['', RULE, ...lines, RULE, ''].join('\n'));
}
