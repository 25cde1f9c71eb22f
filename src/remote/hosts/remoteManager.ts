import { app, BaseWindow, type BrowserWindow, session, type WebContents } from 'electron';
import type { StorageManager } from '../../store/storageManager.ts';
import { isOAuthSuccessLink, protocolSchemeFor } from '../../util/deepLinkScheme.ts';
import { isRemoteContents, remoteBackendOf, windowsForHost } from '../../windows/backends.ts';
import { activateApplication, bringToFront } from '../../windows/bringToFront.ts';
import { openExternalSafely } from '../../windows/externalLinks.ts';
import { interruptionLimitPerPage } from '../../windows/interruptions.ts';
import {
  getLastFocusedLocalHubWindow,
  resolveHubWindowFromWebContents,
} from '../../windows/registry.ts';
import type { WindowState } from '../../windows/windowGeometry.ts';
import { SSH_LS_REMOTE_PATH_ENV, SSH_LS_VERSION_ENV } from '../bootstrap/serverArtifacts.ts';
import { routeSessionThroughSsh } from '../connection/transport.ts';
import { ConnectionInputs } from '../connectionInputs.ts';
import { cancelled, toRemoteError } from '../errors/remoteError.ts';
import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';
import { userMessage } from '../errors/userTexts.ts';
import { destroyPromptWindows } from '../prompts/promptWindow.ts';
import { RemoteQuestions } from '../questions/remoteQuestions.ts';
import { connectFailedSheet } from '../questions/sheets.ts';
import type { RemoteSidecarRoutes } from '../sidecars/sidecarRoutes.ts';
import { redirectsToLocalNetwork } from '../signIn/hostSignInUrls.ts';
import { resolveSshConfigFile } from '../sshConfig/chosenFile.ts';
import { listSshConfigHosts } from '../sshConfig/configHosts.ts';
import { connectionFactory } from './connecting/connectionFactory.ts';
import { HostConnector } from './connecting/hostConnector.ts';
import { KeptServers } from './connecting/keptServers.ts';
import { Reconnector } from './connecting/reconnector.ts';
import { ServerDisplacer } from './connecting/serverDisplacer.ts';
import { confirmAndStopServer } from './connecting/serverStop.ts';
import { logError } from './failures.ts';
import { trustServerCertificate } from './hardening/remoteSession.ts';
import { type HostEntry, Hosts, type UpLink } from './hostEntry.ts';
import type { NamedHost } from './namedHost.ts';
import { chooseConfigFile } from './picker/configFileChooser.ts';
import { RecentSshHosts } from './picker/recentHosts.ts';
import { SignInReturns } from './signInReturns.ts';
import type { DisconnectedPageAction } from './windows/disconnectedPage.ts';
import { type HostOfWindow, partitionFor, SshWindows } from './windows/sshWindows.ts';

/** What a host's page should do when a connect brings its open window back to the front. */
export type ConnectIntent = 'newProject';

interface RemoteManagerOptions {
  mainStore: StorageManager;
  openLocalWindow: () => void;
  onWindowOpened: (window: BrowserWindow, host: NamedHost) => void;
  /** Version of this application. Hosts install the server of the same release. */
  appVersion: string;
  isForemark: boolean;
}

interface UserConnect {
  onStatus: (text: string) => void;
  configFile?: string;
  /** The window on which ssh's prompts show. */
  promptParent?: BaseWindow;
}

/** Connects SSH hosts and opens their windows, as the user and Hub pages request it. */
export class RemoteManager {
  readonly questions = new RemoteQuestions({
    windowOf: (hostId) => windowsForHost(hostId)[0],
    closedSignalOf: (hostId) => this.#hosts.linkOf(hostId)?.connection.closedSignal,
  });
  readonly #openLocalWindow: () => void;
  readonly #hosts = new Hosts();
  readonly #windows: SshWindows;
  readonly #displacer: ServerDisplacer;
  readonly #reconnector: Reconnector;
  readonly #recentHosts: RecentSshHosts;
  readonly #signInReturns = new SignInReturns();
  /** Intents that a host's page hasn't fetched yet. */
  readonly #pendingIntents = new WeakMap<WebContents, ConnectIntent>();
  readonly #mayOpenUrl = interruptionLimitPerPage();
  readonly #mayAskToStop = interruptionLimitPerPage();

  constructor(options: RemoteManagerOptions) {
    const { mainStore, openLocalWindow, onWindowOpened, ...application } = options;
    const hosts = this.#hosts;
    const { questions } = this;
    const keptServers = new KeptServers();
    const windows = new SshWindows({
      hosts,
      questions,
      openLocalWindow,
      openUrl: (page, url) => this.openUrlFrom(page, url),
      onPageAction: (...pressed) => this.#onPageAction(...pressed),
      onOpened: (window, { label, configFile }) =>
        onWindowOpened(window, { host: label, configFile }),
    });
    const connector = new HostConnector({
      hosts,
      prompts: questions.prompts,
      keptServers,
      inputs: new ConnectionInputs(application),
      createConnection: connectionFactory({
        questions,
        onSignedIn: (hostId) => this.#signInReturns.add(hostId),
      }),
      route: ({ hostId }, { socksPort, certificate }) => {
        const windowSession = session.fromPartition(partitionFor(hostId));
        trustServerCertificate(windowSession, certificate);
        return routeSessionThroughSsh(windowSession, socksPort);
      },
      onConnected: (host, link) => this.#onConnected(host, link),
      onDisconnected: (...drop) => this.#reconnector.onDisconnected(...drop),
    });
    const displacer = new ServerDisplacer({ hosts, connector, keptServers, windows, questions });
    this.#openLocalWindow = openLocalWindow;
    this.#recentHosts = new RecentSshHosts(mainStore);
    this.#windows = windows;
    this.#displacer = displacer;
    const { reopening } = questions.prompts;
    this.#reconnector = new Reconnector({ hosts, connector, displacer, windows, reopening });
    warnOfOverrides();
  }

  /** The connected hosts, for a Hub page. A host's page sees only its own host. */
  getState(sender: WebContents) {
    const isRemote = isRemoteContents(sender);
    const own = remoteBackendOf(sender);
    const connected = this.#hosts
      .all()
      .filter(({ link, hostId }) => link.state === 'up' && (!isRemote || hostId === own?.hostId));
    return {
      currentHost: own?.label ?? null,
      connectedHosts: connected.map(({ label }) => label),
      connected: connected.map(({ label, configFile }) =>
        configFile === undefined || isRemote ? { host: label } : { host: label, configFile },
      ),
    };
  }

  /** Hosts for the host picker. With a chosen config file, ssh reads neither the user's nor the system's. */
  async listHosts(chosenFile?: string) {
    const listConfigHosts = async () => {
      const configPath = await checkedConfigFile(chosenFile);
      return listSshConfigHosts(configPath ? { configPath, systemConfigPath: null } : {});
    };
    const [configHosts, recent] = await Promise.all([listConfigHosts(), this.#recentHosts.list()]);
    return { configHosts, ...recent };
  }

  async forgetRecentHost({ host, configFile }: NamedHost): Promise<void> {
    await this.#recentHosts.forget(host, configFile);
    this.questions.forgetMicrophoneAnswer(host, configFile);
  }

  async chooseConfigFile(sender: WebContents) {
    const parent = resolveHubWindowFromWebContents(sender);
    return parent ? chooseConfigFile(parent) : null;
  }

  /** Connects to a host that the user has named, and opens its window. Never rejects: the result tells of a failure. */
  async connect(
    sender: WebContents,
    typedHost: string,
    onStatus: (text: string) => void,
    { configFile: chosenFile, intent }: { configFile?: string; intent?: ConnectIntent },
  ) {
    const before = new Set<BaseWindow>(BaseWindow.getAllWindows());
    try {
      const configFile = await checkedConfigFile(chosenFile);
      const promptParent = resolveHubWindowFromWebContents(sender);
      const window = await this.#openHost(typedHost, { onStatus, configFile, promptParent });
      if (intent && before.has(window)) this.#leaveIntent(window.webContents, intent);
      return { ok: true };
    } catch (failure) {
      const error = toRemoteError(failure);
      const label = typedHost.trim();
      logError({ label }, 'SSH connection failed', failure);
      return { ok: false, code: error.code, message: userMessage(error, label) };
    }
  }

  /** Returns the intent that a connect has left for this page, and forgets it. */
  takeIntent(sender: WebContents): ConnectIntent | undefined {
    const intent = this.#pendingIntents.get(sender);
    this.#pendingIntents.delete(sender);
    return intent;
  }

  /** Asks the user whether to stop the server of a page's host. Rate-limited, as the host's page can call this in a loop. */
  async stopServer(sender: WebContents): Promise<void> {
    const window = resolveHubWindowFromWebContents(sender);
    if (window && this.#mayAskToStop(sender)) await this.#confirmAndStopServer(window);
  }

  openLocalWindow(): void {
    const window = getLastFocusedLocalHubWindow();
    if (window) bringToFront(window);
    else this.#openLocalWindow();
  }

  /** Connects to the host of a `--ssh-host` switch, always by the usual config file, and opens its window. */
  async openFromCommandLine(typedHost: string, parent: BaseWindow): Promise<void> {
    const onStatus = (text: string) => console.log(`[SSH] ${text}`);
    try {
      await this.#openHost(typedHost, { onStatus, promptParent: parent });
    } catch (failure) {
      const error = toRemoteError(failure);
      if (error.code === 'CANCELLED') return;
      const label = typedHost.trim();
      logError({ label }, 'SSH connection failed', failure);
      await this.questions.showSheet(parent, connectFailedSheet(label, error));
    }
  }

  /** Reopens a window of the last run at once, and connects its host in the background. */
  restoreWindow(
    { host: typedHost, configFile, bounds }: NamedHost & { bounds?: WindowState },
    { inactive }: { inactive: boolean },
  ): BrowserWindow {
    const host = this.#hostFor(typedHost, configFile);
    const [known] = windowsForHost(host.hostId);
    if (known) return known;
    const window = this.#windows.openWindow(host, { bounds, inactive });
    if (host.link.state === 'up') void this.#windows.loadSession(host, host.link, window);
    else {
      this.questions.prompts.reopening.add(window);
      void this.#reconnect(host, window, { isAtStart: true });
    }
    return window;
  }

  /** If the link ends a sign-in of an SSH host, brings that host's window to the front and returns true. */
  takeSignInReturn(url: string): boolean {
    if (!isOAuthSuccessLink(url, protocolSchemeFor(app.getName()))) return false;
    const taken = this.#signInReturns.take();
    if (!taken) return false;
    const [window] = taken.hostId ? windowsForHost(taken.hostId) : [];
    if (window) {
      activateApplication();
      bringToFront(window);
    }
    return true;
  }

  /** Routes to the sidecars of a page's host, while it is connected. */
  sidecarRoutesFor(sender: WebContents): RemoteSidecarRoutes | undefined {
    const connection = this.#hosts.linkOf(remoteBackendOf(sender)?.hostId ?? '')?.connection;
    return connection?.sidecarFetch && connection.sidecars;
  }

  /** Opens a link in the system's browser. If the host is connected, its sign-ins are led back to it. */
  openUrlFrom(page: WebContents, url: string): void {
    // The limit belongs to the page: the host could reset one of its connection by reconnecting.
    if (!this.#mayOpenUrl(page)) return;
    const link = this.#hosts.linkOf(remoteBackendOf(page)?.hostId ?? '');
    if (!link) return openUnrelayed(url);
    link.connection
      .openFromWindow(url)
      .catch((error) => console.warn('[SSH] Could not open a link from an SSH window:', error));
  }

  /** Closes all connections. The hosts' servers keep running, and the next start of the application finds them. */
  async disposeAll(): Promise<void> {
    this.#reconnector.dispose();
    // Electron crashes if a prompt window is destroyed after its parent.
    destroyPromptWindows();
    this.#signInReturns.clear();
    await this.#hosts.disposeAll();
  }

  async #openHost(
    typedHost: string,
    { configFile, ...options }: UserConnect,
  ): Promise<BrowserWindow> {
    const host = this.#hostFor(typedHost, configFile);
    const { link } = host;
    host.openings++;
    try {
      await this.#displacer.connectOrTakeOver(host, options);
    } catch (error) {
      this.#forgetIfUnused(host);
      throw error;
    } finally {
      host.openings--;
    }
    this.#recentHosts.remember(host.label, host.configFile);
    if (host.disposed) throw cancelled();
    const window = this.#windows.hostWindow(host);
    // The host was connected already, but its window may show that the page didn't load.
    const tellsOfFailure = window.webContents.getURL().startsWith('data:');
    if (link.state === 'up' && host.link === link && tellsOfFailure) {
      void this.#windows.loadSession(host, link, window);
    }
    void this.#displacer.afterConnect(host);
    return window;
  }

  #hostFor(typedHost: string, configFile?: string): HostEntry {
    const host = this.#hosts.entryFor(typedHost, configFile);
    this.#reconnector.watchSleep();
    return host;
  }

  /** Forgets a host after a failed connect, unless it has windows or another connect will open one. */
  #forgetIfUnused(host: HostEntry): void {
    // The failed connect still counts.
    if (host.openings > 1) return;
    if (windowsForHost(host.hostId).length === 0) this.#hosts.dispose(host);
  }

  #onConnected(host: HostEntry, link: UpLink): void {
    const { label } = host;
    const { url, discovery, expectedVersion } = link.session;
    host.lastServerPid = discovery.pid;
    this.questions.closeDisplaceQuestion(host);
    this.#reconnector.connected(host);
    console.log(`[SSH] Connected to ${label} at ${url}`);
    if (discovery.lsVersion !== expectedVersion) {
      const running = sanitizeRemoteText(discovery.lsVersion, 64);
      console.log(
        `[SSH] ${label} runs Quorvane server ${running}; this app uses ${expectedVersion}.`,
      );
    }
    this.#windows.loadAll(host, link);
  }

  /** Keeps an intent for a page, and tells the page of it. While the page loads, it will ask by itself. */
  #leaveIntent(page: WebContents, intent: ConnectIntent): void {
    this.#pendingIntents.set(page, intent);
    if (!page.isLoadingMainFrame()) page.send('ssh:intent');
  }

  #onPageAction(action: DisconnectedPageAction, host: HostOfWindow, window: BrowserWindow): void {
    if (action === 'close') window.close();
    else if (action === 'stop') {
      this.#confirmAndStopServer(window).catch((error) =>
        console.warn(`[SSH] Could not stop the server on ${host.label}:`, error),
      );
    } else void this.#reconnect(host, window);
  }

  async #reconnect(
    host: HostOfWindow,
    window: BrowserWindow,
    options?: { isAtStart: boolean },
  ): Promise<void> {
    try {
      await this.#reconnector.reconnect(host, window, options);
    } catch (error) {
      console.warn(`[SSH] Could not reconnect to ${host.label}:`, error);
    }
  }

  #confirmAndStopServer(window: BaseWindow): Promise<void> {
    return confirmAndStopServer(window, { hosts: this.#hosts, questions: this.questions });
  }
}

/** Checks the config file that the user has chosen. Undefined stands for the usual `~/.ssh/config`. */
const checkedConfigFile = async (chosenFile: string | undefined) =>
  chosenFile === undefined ? undefined : resolveSshConfigFile(chosenFile);

/** Opens a link of a host that isn't connected. Sign-ins are refused, as they couldn't be led back to the host. */
function openUnrelayed(address: string): void {
  const url = URL.parse(address);
  if (url && redirectsToLocalNetwork(url)) {
    // The sign-in's code would go to whatever program listens on that port of this computer.
    const origin = sanitizeRemoteText(url.origin, 200);
    console.warn(`[SSH] Not opening a sign-in from an SSH window with no connection: ${origin}.`);
    return;
  }
  void openExternalSafely(address, 'unconfirmed');
}

function warnOfOverrides(): void {
  for (const name of ['VELMORA_SSH_BIN', SSH_LS_VERSION_ENV, SSH_LS_REMOTE_PATH_ENV]) {
    if (process.env[name]) console.warn(`[SSH] ${name} is set; using it for SSH connections.`);
  }
}
