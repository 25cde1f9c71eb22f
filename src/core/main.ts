// The whole application in order: what must happen before Electron is ready, the start-up, and the quit.
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { app, BaseWindow, Menu, powerSaveBlocker, session } from 'electron';
import { type BuiltinBrowser, startBuiltinBrowser } from '../builtinBrowser/builtinBrowser.ts';
import { preconfigureWebviewPartitionProxies } from '../builtinBrowser/proxy/sessionProxy.ts';
import { cuaEnv, previewEnabled } from '../computer/environment.ts';
import { registerComputerPermissionsIpc } from '../computer/permissionsIpc.ts';
import { registerComputerPreviewIpc, registerComputerStopIpc } from '../computer/previewIpc.ts';
import { PreviewViewers } from '../computer/previewViewers.ts';
import { computerUseEnabledAtStartup } from '../computer/startupGate.ts';
import { guestHandlers } from '../guest/channels/guestHandlers.ts';
import { startGuestPolicy } from '../guest/configureGuest.ts';
import { guestFaviconStore } from '../guest/favicons/fetchFavicon.ts';
import { buildLsRestartWindowUrl } from '../languageServer/bootstrapToken.ts';
import { setupLocalCertTrust } from '../languageServer/certificateCheck.ts';
import { type KestrowFlagSync, startKestrowFlagSync } from '../languageServer/flagSync.ts';
import { LanguageServerHost } from '../languageServer/host.ts';
import {
  type HostBridgeServerHandle,
  startHostBridgeServer,
} from '../languageServer/hostBridge.ts';
import { findLsBinary, getLsCL } from '../languageServer/lsBinary.ts';
import type { LsStartOptions } from '../languageServer/lsLaunch.ts';
import { redactUrlTokens } from '../languageServer/redaction.ts';
import {
  configurePlatformWebAuthn,
  configureSessionWebAuthn,
  tabPasskeys,
} from '../passkeys/sessionWebAuthn.ts';
import type { RemoteWork } from '../remote/hosts/remoteWork.ts';
import { DEFAULTS, SettingKey, SettingsService } from '../store/settingsService.ts';
import { SleepBlocker } from '../store/sleepBlocker.ts';
import { StorageManager } from '../store/storageManager.ts';
import { protocolSchemeFor } from '../util/deepLinkScheme.ts';
import { isDevelopmentHost } from '../util/edition.ts';
import { lifecycle, restartsInstead } from '../util/lifecycle.ts';
import { logFilePath } from '../util/logFile.ts';
import {
  getActivePortFilePath,
  getAppDataDirName,
  getAppStoragePath,
  getLsLogPath,
} from '../util/paths.ts';
import {
  APP_USER_MODEL_ID,
  DYNAMIC_PORT,
  PRODUCT_DISPLAY_NAME,
  WINDOW_ORIGIN,
} from '../util/product.ts';
import { DEV_URL, HEADLESS } from '../util/runMode.ts';
import { setupApplicationMenu } from '../windows/applicationMenu.ts';
import { activateApplication } from '../windows/bringToFront.ts';
import { openExternalSafely } from '../windows/externalLinks.ts';
import { createWindow, type HubWindowOptions, showOrCreateWindow } from '../windows/hubWindow.ts';
import { registerIpcHandlers } from '../windows/ipc/registerIpcHandlers.ts';
import { setMainStore } from '../windows/mainStore.ts';
import { loadHubWindowUrl } from '../windows/pageLoading.ts';
import { mainStoreScope, publishToHubPages } from '../windows/publishToHubPages.ts';
import {
  getHubWebContents,
  getHubWindows,
  getLocalHubPageWindows,
  type HubWindow,
  showQuitConfirmation,
} from '../windows/registry.ts';
import {
  registerCustomSchemeHandlers,
  registerCustomSchemes,
} from '../windows/schemes/customSchemes.ts';
import { createTray } from '../windows/tray.ts';
import { addWslMenuItems } from '../windows/wslMenus.ts';
import { removeStaleActivePortFile, tightenActivePortPermissions } from './activePortFile.ts';
import { followBrowserViewerFlag } from './browserViewerGate.ts';
import { DeepLinks } from './deepLinks.ts';
import { getIdeInstallPath } from './ideInstall/ideFolders.ts';
import { maybeShowIdeInstallWizard } from './ideInstall/offer.ts';
import { redactWarnings, writeLogFile } from './log.ts';
import { prepareNewSessionsAndPages } from './pageHooks.ts';
import { confirmQuit, quitOnSignals, runQuitSequence, startAgainIfWanted } from './quit.ts';
import {
  reportAndQuit,
  requireWritableFolder,
  StartupFailure,
  startupFailed,
} from './startupFailure.ts';
import { readInputLines, surviveClosedOutput } from './terminal.ts';
import { AutoUpdater } from './updates/autoUpdater.ts';
import { updateDisplay } from './updates/updateDisplay.ts';
import { prepareWslServer } from './wslStart.ts';

surviveClosedOutput();
// An AppImage's runtime sets this variable. Every zsh started from here would give it to all programs as their name.
delete process.env.ARGV0;
redactWarnings();
const isOnlyInstance = app.requestSingleInstanceLock();
requireWritableFolder(app.getPath('userData'));
if (!isOnlyInstance) {
  console.log(`${PRODUCT_DISPLAY_NAME} is running already, and has been told of this start.`);
  app.quit();
  process.exit(0);
}

const RULE = '='.repeat(60);

/** Proves calls to the language server to be the application's own. It stays the same when the server restarts. */
const csrfToken = randomUUID();

const appFacts = {
  version: app.getVersion(),
  isPackaged: !isDevelopmentHost(),
  resourcesDir: process.resourcesPath,
  projectDir: app.getAppPath(),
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
  openUrl: (url) => void openExternalSafely(url, 'confirmed'),
});

const store = new StorageManager({
  storagePath: getAppStoragePath(),
  defaults: DEFAULTS,
  publish: publishToHubPages(mainStoreScope),
});
/** Whether agents may use this computer. Decided once, since Chromium's command-line switches depend on it. */
const usesComputer = computerUseEnabledAtStartup(store);
/** The Hub pages that watch agents at work on this computer. */
const previewViewers =
  usesComputer && previewEnabled(cuaEnv(process.env, app.isPackaged))
    ? new PreviewViewers()
    : undefined;
const scheme = protocolSchemeFor(app.getName());
const deepLinks = new DeepLinks({
  scheme,
  headless: HEADLESS,
  openWindow: () => openLocalWindow(),
  onSignedIn: () => void flagSync?.refresh(),
  takeSignInReturn: (link) => remote?.takeSignInReturn(link) ?? false,
});
// Created once Electron is ready.
let settings: SettingsService;
let updater: AutoUpdater;
let browser: BuiltinBrowser;
let closeContextMenu: (window: HubWindow) => void;
/** The WSL distribution in which the language server runs, in place of Windows. */
let wsl: LsStartOptions['wsl'];
/** Answers the language server's questions about updates. Everything else works without it. */
let hostBridge: HostBridgeServerHandle | undefined;
let flagSync: KestrowFlagSync | undefined;
/** Lets agents drive this application. Loaded while the language server starts. */
let actuators: typeof import('../actuator/mainClient.ts') | undefined;
/** Lets agents use this computer, where that is enabled. */
let computerUse: typeof import('../computer/computerUse.ts') | undefined;
/** Everything about SSH hosts. Loaded before the first window opens. */
let remote: RemoteWork | undefined;

if (!DEV_URL) languageServer.prefetchShellEnv();
setEngineSwitches();
allowNotifications();
claimDeepLinks();
registerCustomSchemes();

app.on('second-instance', (_event, argv) => {
  if (restartsInstead(...argv.slice(1))) return;
  const link = deepLinks.findIn(argv);
  if (link) return deepLinks.handle(link);
  if (!lifecycle.hasStartedMainApplication) return;
  if (!HEADLESS) {
    activateApplication();
    showOrCreateWindow();
  }
  remote?.openFromArguments(argv);
});
app.on('open-url', (event, url) => {
  event.preventDefault();
  if (!restartsInstead(url)) deepLinks.handle(url);
});
app.whenReady().then(startUp).catch(endStartUp);
app.on('window-all-closed', async () => {
  // The quit sequence destroys the windows itself, and the start-up may close its wizard.
  if (lifecycle.isQuitting || !lifecycle.hasStartedMainApplication) return;
  if (await settings.getSetting(SettingKey.RUN_IN_BACKGROUND)) return;
  // A window may have opened during the wait.
  if (!lifecycle.isQuitting && BaseWindow.getAllWindows().length === 0) app.quit();
});
app.on('before-quit', (event) => {
  // This quit can't be stopped any more: the quit sequence, or a second request, has asked for it.
  if (lifecycle.isQuitting) return startAgainIfWanted();
  // Nothing that the quit sequence would end has been started yet.
  if (!app.isReady()) return;
  event.preventDefault();
  if (showQuitConfirmation()) void confirmQuit();
  else {
    const servers = { languageServer, hostBridge, flagSync };
    void runQuitSequence({ ...servers, computerUse, actuators, remote, updater, store });
  }
});
app.on('activate', () => {
  // Until then the start-up itself is about to open the first window.
  if (!lifecycle.hasStartedMainApplication) return;
  if (!HEADLESS && getHubWindows().length === 0) openLocalWindow();
});

function setEngineSwitches(): void {
  const { commandLine } = app;
  if (HEADLESS) {
    commandLine.appendSwitch('ozone-platform', 'headless');
    for (const name of ['headless', 'disable-gpu', 'no-sandbox']) commandLine.appendSwitch(name);
  }
  commandLine.appendSwitch('disable-blink-features', 'AutomationControlled');
  // Hidden tabs lie below an opaque view, and must go on painting for agents' screenshots.
  commandLine.appendSwitch('disable-features', 'FedCm,CalculateNativeWinOcclusion');
  commandLine.appendSwitch('disable-backgrounding-occluded-windows');
}

/** Sets the id without which Windows shows no notifications. Runs from the sources have no shortcut with that id. */
function allowNotifications(): void {
  if (process.platform !== 'win32') return;
  app.setAppUserModelId(app.isPackaged ? APP_USER_MODEL_ID : process.execPath);
}

/** Registers the application as the system's handler of its deep links. */
function claimDeepLinks(): void {
  const [, folder] = process.argv;
  // Electron's own executable must be told which application to start.
  const command: [path?: string, args?: string[]] =
    process.defaultApp && folder ? [process.execPath, [resolve(folder)]] : [];
  if (!app.isDefaultProtocolClient(scheme, ...command)) {
    app.setAsDefaultProtocolClient(scheme, ...command);
  }
}

async function startUp(): Promise<void> {
  quitOnSignals();
  writeLogFile();
  protectDebuggingPort();
  createServices();
  startGuestPolicy();
  browser = startBuiltinBrowser({ passkeys: tabPasskeys });
  prepareNewSessionsAndPages(browser.configureWebviewSessionProxy);
  keepLaunchLink();
  answerHubPages();
  letHubPagesWatchAgents();
  registerCustomSchemeHandlers(guestFaviconStore);
  showAboutPanel();
  if (!HEADLESS) await maybeShowIdeInstallWizard(store);
  await preconfigureWebviewPartitionProxies(browser.configureWebviewSessionProxy);
  letPagesUsePasskeys();
  if (DEV_URL) {
    await loadRemoteWork();
    return openDevelopmentPage(DEV_URL);
  }
  wsl = await prepareWslServer();
  if (!wsl) requireLanguageServer();
  console.log(`Starting app (v${app.getVersion()}) with dynamic port…`);
  await openHostBridge();
  if (lifecycle.isQuitting) return;
  const [reported] = await Promise.all([startLanguageServer(), loadActuators(), loadRemoteWork()]);
  if (lifecycle.isQuitting) return;
  // The server may have ended again since it reported its port, or returned on another.
  const port = languageServer.getLsPort() || reported;
  flagSync = startKestrowFlagSync({
    port: languageServer.getLsPort(),
    csrfToken,
    storageManager: store,
  });
  computerUse?.registerComputerUse({ viewers: previewViewers, store });
  actuators?.startMainActuatorClient(port, csrfToken);
  const hubUrl = `${WINDOW_ORIGIN}:${port}/`;
  printBanner(hubUrl);
  if (HEADLESS) forwardInput();
  else showUserInterface(hubUrl);
  openSshWindows();
  letRemoteViewersIn();
  updater.initAutoUpdater();
  lifecycle.hasStartedMainApplication = true;
}

/**
 * Quits after a failed start-up, unless there is a server or a window to work with. A process without them would only
 * keep the next one from starting.
 */
function endStartUp(error: unknown): void {
  if (error instanceof StartupFailure) return reportAndQuit(error);
  console.error('The start-up failed:', error);
  const isOfUse = languageServer.getLsPort() > 0 || getLocalHubPageWindows().length > 0;
  if (isOfUse) lifecycle.hasStartedMainApplication = true;
  else reportAndQuit(startupFailed(error));
}

function protectDebuggingPort(): void {
  const file = getActivePortFilePath();
  if (!app.commandLine.hasSwitch('remote-debugging-port')) removeStaleActivePortFile(file);
  tightenActivePortPermissions(app.getPath('userData'), file);
}

function createServices(): void {
  void store.removeLeftovers();
  setMainStore(store);
  const sleepBlocker = new SleepBlocker(powerSaveBlocker);
  settings = new SettingsService({ storageManager: store, sleepBlocker });
  updater = new AutoUpdater({
    app,
    // An AppImage is a single file, and `execPath` lies in the image that it mounts.
    executable: process.env.APPIMAGE || process.execPath,
    headless: HEADLESS,
    settingsService: settings,
    display: updateDisplay(),
    languageServer: {
      stop: () => languageServer.killLanguageServer(),
      restart: async () => void (await startLanguageServer()),
    },
  });
}

function keepLaunchLink(): void {
  const link = deepLinks.findIn(process.argv);
  if (!link) return;
  // The rest of the link can hold an authorisation code.
  console.log(`Launched with deep link: ${scheme}://${URL.parse(link)?.host ?? ''}`);
  deepLinks.keep(link);
}

function answerHubPages(): void {
  ({ closeContextMenu } = registerIpcHandlers({
    storage: store,
    updater,
    takeDeepLink: () => deepLinks.take(),
    appLogPath: logFilePath,
    ideInstallPath: getIdeInstallPath,
    guests: guestHandlers(browser.wcvBrowserRegistry),
    remote: () => remote?.services,
  }));
}

function letHubPagesWatchAgents(): void {
  const options = { viewers: previewViewers, computerUse: () => computerUse };
  if (usesComputer) {
    registerComputerPermissionsIpc(options.computerUse);
    registerComputerPreviewIpc(options);
  }
  registerComputerStopIpc(usesComputer, options);
}

function letPagesUsePasskeys(): void {
  const { wcvBrowserRegistry } = browser;
  configurePlatformWebAuthn({
    resolveWcvTab: (id) => wcvBrowserRegistry.resolveDeviceChooserHost(id),
  });
  configureSessionWebAuthn(session.defaultSession);
}

function showAboutPanel(): void {
  const applicationName = PRODUCT_DISPLAY_NAME;
  const applicationVersion = app.getVersion();
  app.setAboutPanelOptions({ applicationName, applicationVersion });
  // The start-up doesn't wait for this, as it runs the server's executable.
  void getLsCL(lsBinary).then((version) => {
    if (version) app.setAboutPanelOptions({ applicationName, applicationVersion, version });
  });
}

function openDevelopmentPage(url: string): void {
  console.log(`Starting in dev mode with URL: ${redactUrlTokens(url)}`);
  createWindow(url);
  lifecycle.hasStartedMainApplication = true;
  openSshWindows();
}

function requireLanguageServer(): void {
  if (existsSync(lsBinary)) return;
  const hint = appFacts.isPackaged
    ? `Install ${PRODUCT_DISPLAY_NAME} again to bring it back.`
    : 'Name its executable in PARLUNE_LANGUAGE_SERVER_BIN, or put it there.';
  throw new StartupFailure(
    'Binary not found',
    `Quorvane language server not found at:\n${lsBinary}\n\n${hint}`,
  );
}

async function openHostBridge(): Promise<void> {
  try {
    hostBridge = await startHostBridgeServer({
      getUpdateStatus: () => updater.getHostUpdateStatus(),
      applyUpdate: () => updater.applyHostUpdate(),
    });
    console.log(`Host bridge server listening on ${hostBridge.url}`);
  } catch (error) {
    console.error('Failed to start host bridge server:', (error as Error).message);
  }
}

/** Starts the language server, and resolves with the port that it listens on. */
async function startLanguageServer(): Promise<number> {
  const port = Number(process.env.TARROW_LS_PORT) || DYNAMIC_PORT;
  const options = {
    headless: HEADLESS,
    wsl,
    hostBridge,
    onPortChanged: moveToPort,
    onExited: () => flagSync?.onPortChanged(0),
  };
  try {
    const handle = await languageServer.startAndMonitorLanguageServer(port, csrfToken, options);
    return handle.port;
  } catch (error) {
    throw startupFailed(error);
  }
}

/** Imports what agents need. That takes long, and happens while the language server starts. */
async function loadActuators(): Promise<void> {
  // Lets `startLanguageServer` spawn its process first.
  await nextTurn();
  actuators = await import('../actuator/mainClient.ts');
  if (usesComputer) computerUse = await import('../computer/computerUse.ts');
}

async function loadRemoteWork(): Promise<void> {
  await nextTurn();
  const { RemoteWork } = await import('../remote/hosts/remoteWork.ts');
  remote = new RemoteWork({
    mainStore: store,
    openLocalWindow: () => openLocalWindow({ rillow: true }),
    closeContextMenu,
  });
}

/** Opens the SSH windows of the last run, and the host that the command line names. */
function openSshWindows(): void {
  // A start by a deep link opens no host: a website could have put one into the arguments.
  const args = deepLinks.findIn(process.argv) ? [] : process.argv;
  void remote?.openFirstWindows(args, { inactive: deepLinks.isPending });
}

/** Lets remote viewers see the agents' tabs. Without Hub windows there are none. */
function letRemoteViewersIn(): void {
  if (!actuators || HEADLESS) return;
  followBrowserViewerFlag({ store, browser, client: actuators.getMainActuatorClient() });
}

/** Connects everything to the port on which the language server listens now. */
function moveToPort(port: number): void {
  const base = `${WINDOW_ORIGIN}:${port}`;
  flagSync?.onPortChanged(port);
  console.log(`[Auto-Restart] Port changed! Reloading all windows with URL: ${base}/`);
  setupLocalCertTrust(session.defaultSession);
  actuators?.mainActuatorClientPortChanged(port);
  if (HEADLESS) return;
  const windows = getLocalHubPageWindows();
  if (windows.length === 0 && deepLinks.isPending && lifecycle.hasStartedMainApplication) {
    activateApplication();
    openLocalWindow();
  }
  for (const window of windows) {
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

/** Sends lines typed in the terminal to the language server, which may wait for an authorisation code. */
function forwardInput(): void {
  readInputLines((line) => {
    const input = languageServer.getLsProcess()?.stdin;
    if (!input?.writable) return console.log('Language Server process is not running.');
    input.write(`${line}\n`);
    console.log('-> Forwarded input to Language Server.');
  });
}

function showUserInterface(hubUrl: string): void {
  setupApplicationMenu({
    openNewWindow: () => openLocalWindow({ rillow: true }),
    updateActions: updater.updateActions,
  });
  createWindow(hubUrl);
  const click = () => openLocalWindow({ rillow: true });
  app.dock?.setMenu(Menu.buildFromTemplate([{ label: 'New Window', click }]));
  createTray();
  void addWslMenuItems();
}

/** The address for a new local window, or undefined while there is neither a development page nor a server. */
function resolveLocalHubEntryUrl(): string | undefined {
  const port = languageServer.getLsPort();
  return DEV_URL ?? (port > 0 ? `${WINDOW_ORIGIN}:${port}/` : undefined);
}

function openLocalWindow(options?: HubWindowOptions): void {
  if (restartsInstead()) return;
  const url = resolveLocalHubEntryUrl();
  if (url) createWindow(url, options);
}
