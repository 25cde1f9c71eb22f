import { setTimeout as pause } from 'node:timers/promises';
import { type BrowserWindow, session as sessions, type WebContents } from 'electron';
import { registerRemoteWindow, windowsForHost } from '../../../windows/backends.ts';
import { BACKEND_SWITCH } from '../../../windows/bridge/pageArguments.ts';
import { bringToFront } from '../../../windows/bringToFront.ts';
import { createWindow } from '../../../windows/hubWindow.ts';
import { navigate, RETRY_PAUSES_MS } from '../../../windows/pageLoading.ts';
import { isLightTheme } from '../../../windows/theme.ts';
import type { WindowState } from '../../../windows/windowGeometry.ts';
import { logBlockedRequest } from '../../blockedRequests.ts';
import { cancelled, RemoteError, toRemoteError } from '../../errors/remoteError.ts';
import { userMessage } from '../../errors/userTexts.ts';
import type { RemoteQuestions } from '../../questions/remoteQuestions.ts';
import { installRemoteSidecarProtocol } from '../../sidecars/sidecarProtocol.ts';
import { isTeardown, logError } from '../failures.ts';
import { hardenRemoteSession } from '../hardening/remoteSession.ts';
import { hardenRemoteWindow, remoteNavigationPolicy } from '../hardening/remoteWindow.ts';
import type { HostEntry, Hosts, UpLink } from '../hostEntry.ts';
import {
  type DisconnectedPageAction,
  type DisconnectedPageContent,
  showDisconnectedPage,
} from './disconnectedPage.ts';
import { uiUrl } from './uiTokens.ts';

/** What a window knows of its host. It outlives the host's entry, and finds the next one by `hostId`. */
export type HostOfWindow = Pick<HostEntry, 'hostId' | 'label' | 'configFile'>;

interface SshWindowsOptions {
  hosts: Hosts;
  questions: RemoteQuestions;
  openLocalWindow: () => void;
  openUrl: (page: WebContents, url: string) => void;
  /** Called when the user presses a button on the disconnected page. */
  onPageAction: (action: DisconnectedPageAction, host: HostOfWindow, window: BrowserWindow) => void;
  onOpened: (window: BrowserWindow, host: HostOfWindow) => void;
}

interface Placement {
  bounds?: WindowState;
  inactive?: boolean;
}

/** Name of the session partition that a host's windows share. */
export const partitionFor = (hostId: string) => `persist:ssh-${hostId}`;

/** Opens the windows of hosts, and decides what each of them shows. */
export class SshWindows {
  readonly #options: SshWindowsOptions;

  constructor(options: SshWindowsOptions) {
    this.#options = options;
  }

  /** Brings the window of a connected host to the front, or opens one. */
  hostWindow(host: HostEntry): BrowserWindow {
    const [known] = windowsForHost(host.hostId);
    if (known) {
      bringToFront(known);
      return known;
    }
    const { link } = host;
    if (link.state !== 'up') throw cancelled();
    const window = this.openWindow(host);
    void this.loadSession(host, link, window);
    return window;
  }

  /** Opens an empty window for a host. */
  openWindow(host: HostEntry, placement: Placement = {}): BrowserWindow {
    const { hosts, onOpened } = this.#options;
    const { hostId, label } = host;
    let window: BrowserWindow;
    try {
      window = this.#create(host, placement);
    } catch (error) {
      console.error(`[SSH] Could not open a window on ${label}:`, error);
      this.#disposeIfUnused(host);
      throw error;
    }
    window.once('closed', () => this.#disposeIfUnused(hosts.get(hostId)));
    console.log(`[SSH] Opened a window on ${label}.`);
    onOpened(window, host);
    return window;
  }

  /** Loads the host's page with a new sign-in token. If that fails, the window shows why. */
  async loadSession(
    host: HostEntry,
    link: UpLink,
    window: BrowserWindow,
    [retryPause, ...furtherPauses] = RETRY_PAUSES_MS,
  ): Promise<void> {
    const { label } = host;
    let url: string;
    try {
      url = await uiUrl(host, link);
    } catch (error) {
      return this.#failLoad(host, link, window, error);
    }
    if (host.link !== link || window.isDestroyed()) return;
    await navigate(window.webContents, url).catch(async ({ code }) => {
      // Not the error's message: it holds the whole URL, with its token.
      console.warn(`[SSH] Could not load ${label} in its window: ${code}`);
      // A newer load has replaced this one.
      if (code === 'ERR_ABORTED' || window.isDestroyed()) return;
      if (code === 'ERR_NETWORK_CHANGED' && retryPause !== undefined) {
        await pause(retryPause, undefined, { ref: false });
        const isStillThere = !window.isDestroyed() && window.webContents.getURL() === url;
        if (!isStillThere || host.link !== link) return;
        return this.loadSession(host, link, window, furtherPauses);
      }
      const message = `The Quorvane server on ${label} didn't show its page (${code}).`;
      const failure = new RemoteError('UNKNOWN', message, { explainsItself: true });
      this.#failLoad(host, link, window, failure);
    });
  }

  /** Loads the host's page in all its windows. */
  loadAll(host: HostEntry, link: UpLink): void {
    for (const window of windowsForHost(host.hostId)) void this.loadSession(host, link, window);
  }

  /** Shows the disconnected page in all windows of a host. */
  showPage(host: HostEntry, content: DisconnectedPageContent): void {
    for (const window of windowsForHost(host.hostId)) void this.showPageIn(window, host, content);
  }

  /** Shows in a host's windows why a connect has failed, unless the application itself has ended it. */
  showFailure(host: HostEntry, title: string, failure: unknown): void {
    const error = toRemoteError(failure);
    if (host.disposed || isTeardown(error)) return;
    logError(host, title, failure);
    this.showPage(host, { state: 'disconnected', detail: userMessage(error, host.label) });
  }

  /** Shows the disconnected page in one window. */
  showPageIn(
    window: BrowserWindow,
    { label }: HostEntry,
    content: DisconnectedPageContent,
  ): Promise<void> {
    return showDisconnectedPage(window, content, { label, dark: !isLightTheme() });
  }

  /** Disposes of a host without windows, which closes its connection. */
  #disposeIfUnused(host: HostEntry | undefined): void {
    const isInUse = !host || host.openings > 0 || windowsForHost(host.hostId).length > 0;
    if (!isInUse) this.#options.hosts.dispose(host);
  }

  /**
   * Creates a window whose page can reach nothing but its host. There must be no `await` between the steps: the window
   * would exist without its restrictions.
   */
  #create(host: HostEntry, { bounds, inactive = false }: Placement): BrowserWindow {
    const { hosts, questions, openLocalWindow, openUrl, onPageAction } = this.#options;
    const { hostId, label } = host;
    const allowedOrigin = () => {
      const link = hosts.linkOf(hostId);
      // Once ssh has ended, any program on this computer can listen on its port.
      return link?.connection.sidecarFetch && link.origin;
    };
    const session = sessions.fromPartition(partitionFor(hostId));
    hardenRemoteSession(session, {
      allowedOrigin,
      onBlocked: (address) => logBlockedRequest(hosts.get(hostId) ?? host, address),
      askMicrophone: (page) => questions.askMicrophone(hostId, label, page),
      microphoneRefused: () => questions.isMicrophoneRefused(hostId),
    });
    installRemoteSidecarProtocol(session, () => hosts.linkOf(hostId)?.connection);
    const window = createWindow('', {
      rillow: true,
      initialState: bounds,
      inactive,
      persistBounds: false,
      partition: partitionFor(hostId),
      titleSuffix: ` (SSH: ${label})`,
      additionalArguments: [`${BACKEND_SWITCH}ssh`],
      builtInBrowser: false,
      navigationPolicy: remoteNavigationPolicy({
        allowedOrigin,
        onPageAction: (action) => onPageAction(action, host, window),
        openUrl: (address) => openUrl(window.webContents, address),
      }),
      // A new window for this URL would show the host's page with the rights of a local window.
      onNewWindow: openLocalWindow,
      reload: (address) => this.#reload(hostId, window, address),
    }) as BrowserWindow;
    try {
      registerRemoteWindow(window, { kind: 'ssh', hostId, label });
      hardenRemoteWindow(window);
      questions.prompts.watch(window);
    } catch (error) {
      window.destroy();
      throw error;
    }
    return window;
  }

  /** Reloads a window. The host's page needs a new sign-in token, the disconnected page is contained in its URL. */
  #reload(hostId: string, window: BrowserWindow, address: string): void {
    const { hosts } = this.#options;
    const [host, link] = [hosts.get(hostId), hosts.linkOf(hostId)];
    if (host && link) void this.loadSession(host, link, window);
    else navigate(window.webContents, address).catch(() => {});
  }

  /** Shows why the host's page didn't load. The host stays connected, for another try or a stop of its server. */
  #failLoad(host: HostEntry, link: UpLink, window: BrowserWindow, failure: unknown): void {
    const error = toRemoteError(failure);
    if (error.code === 'CANCELLED' || host.link !== link) return;
    logError(host, 'Could not load its window', failure);
    const detail = userMessage(error, host.label);
    void this.showPageIn(window, host, { state: 'disconnected', detail, canStop: true });
  }
}
