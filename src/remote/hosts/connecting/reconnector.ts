import { type BaseWindow, type BrowserWindow, powerMonitor } from 'electron';
import { windowsForHost } from '../../../windows/backends.ts';
import { isRestartStatus } from '../../connection/hostTexts.ts';
import { RemoteError, type RemoteErrorCode, toRemoteError } from '../../errors/remoteError.ts';
import { sanitizeRemoteText } from '../../errors/sanitizeRemoteText.ts';
import { userMessage } from '../../errors/userTexts.ts';
import { isTeardown, logError } from '../failures.ts';
import type { HostEntry, Hosts, UpLink } from '../hostEntry.ts';
import type { HostOfWindow, SshWindows } from '../windows/sshWindows.ts';
import type { HostConnector } from './hostConnector.ts';
import type { ServerDisplacer } from './serverDisplacer.ts';

/** Time that a host has to answer after this computer has woken up. */
const RESUME_CHECK_TIMEOUT_MS = 8000;
/** Characters of the error's text on the page that tells of a lost connection. */
const MAX_PAGE_DETAIL_CHARS = 300;
/** Failures of automatic reconnects, which can neither start a server nor let ssh prompt. */
const FAILURES_WITHOUT_USER: readonly RemoteErrorCode[] = [
  'LS_STOPPED',
  'AUTH_FAILED',
  'HOSTKEY_REJECTED',
];

interface ReconnectorOptions {
  hosts: Hosts;
  connector: HostConnector;
  displacer: ServerDisplacer;
  windows: SshWindows;
  /** Windows that were reopened at start-up and still connect for the first time. */
  reopening: WeakSet<BaseWindow>;
}

/** Reconnects hosts whose connection was lost: by itself, or when the user presses "Reconnect". */
export class Reconnector {
  readonly #options: ReconnectorOptions;
  #watchesSleep = false;

  constructor(options: ReconnectorOptions) {
    this.#options = options;
  }

  /** Starts to listen for the computer's sleep. Called with the first host. */
  watchSleep(): void {
    if (this.#watchesSleep) return;
    this.#watchesSleep = true;
    powerMonitor.on('resume', this.#onResume);
  }

  dispose(): void {
    if (this.#watchesSleep) powerMonitor.off('resume', this.#onResume);
  }

  /** To be called for each host that was connected, whether by a reconnect or not. */
  connected(host: HostEntry): void {
    clearTimeout(host.reconnectTimer);
    host.reconnectTimer = undefined;
    host.budget.connected();
    this.#endReopening(host);
  }

  /** To be called when a host's connection was lost. `sessionMs` tells how long it lasted. */
  onDisconnected(host: HostEntry, error: RemoteError, sessionMs: number): void {
    const { hosts, windows } = this.#options;
    const serverStopped = error.code === 'LS_STOPPED';
    // The user has stopped the server: `confirmAndStopServer` closes the windows.
    if (host.stopPhase === 'stopping' && serverStopped) return;
    if (windowsForHost(host.hostId).length === 0) return hosts.dispose(host);
    if (host.budget.afterDrop(error, sessionMs)) {
      windows.showPage(host, { state: 'connecting' });
      this.#reconnectLater(host);
      return;
    }
    const detail = sanitizeRemoteText(error.message, MAX_PAGE_DETAIL_CHARS);
    windows.showPage(host, { state: 'disconnected', detail, serverStopped });
  }

  /** Connects the host of a window because its user wants it. So ssh may prompt, and a new server may start. */
  async reconnect(
    { hostId, label, configFile }: HostOfWindow,
    window: BrowserWindow,
    { isAtStart = false } = {},
  ) {
    const { hosts, displacer, windows } = this.#options;
    if (windowsForHost(hostId).length === 0) return;
    const host = hosts.get(hostId) ?? hosts.entryFor(label, configFile);
    const { link } = host;
    if (link.state === 'up') {
      await windows.showPageIn(window, host, { state: 'connecting' });
      return windows.loadSession(host, link, window);
    }
    windows.showPage(host, { state: 'connecting' });
    const onStatus = (text: string) => {
      if (isRestartStatus(text, host.label)) windows.showPage(host, { state: 'restarting' });
    };
    try {
      await displacer.connectOrTakeOver(host, { promptParent: window, onStatus });
      void displacer.afterConnect(host);
    } catch (failure) {
      const { code, retryable } = toRemoteError(failure);
      // At start-up the computer may not have its network yet. Once ssh has prompted, it has.
      const isOffline = code === 'CONNECTION_FAILED' && retryable && host.answeredPrompts === 0;
      if (isAtStart && isOffline && !host.disposed) {
        logError(host, 'Reconnect failed', failure);
        this.#reconnectLater(host);
        return;
      }
      this.#endReopening(host);
      windows.showFailure(host, 'Reconnect failed', failure);
    }
  }

  /** Checks all connections when the computer wakes up, perhaps in another network. */
  readonly #onResume = (): void => {
    for (const host of this.#options.hosts.all()) {
      if (host.attempt) continue;
      if (host.reconnectTimer) {
        host.budget.renew();
        void this.#reconnectNow(host);
      } else if (host.link.state === 'up') void this.#checkAfterWaking(host, host.link);
    }
  };

  #reconnectLater(host: HostEntry): void {
    clearTimeout(host.reconnectTimer);
    const delay = host.budget.nextDelay();
    host.reconnectTimer = setTimeout(() => void this.#reconnectNow(host), delay).unref();
  }

  /** Reconnects, but starts no new server: the user may have stopped it on purpose. */
  async #reconnectNow(host: HostEntry): Promise<void> {
    const { connector, windows, reopening } = this.#options;
    clearTimeout(host.reconnectTimer);
    host.reconnectTimer = undefined;
    try {
      await connector.connectEntry(host, { attachOnly: true });
    } catch (failure) {
      const error = toRemoteError(failure);
      if (host.disposed || isTeardown(error)) return;
      logError(host, 'Reconnect failed', failure);
      // This window's first connect failed for lack of a network, which is there now. If ssh could prompt this time,
      // the user has answered already.
      const reopened = windowsForHost(host.hostId).find((window) => reopening.has(window));
      if (reopened && !error.couldPrompt && FAILURES_WITHOUT_USER.includes(error.code)) {
        return this.reconnect(host, reopened);
      }
      const { otherHost } = error;
      // Another machine with the same home directory has stopped this host's server and runs its own.
      const hasMoved = otherHost !== undefined && otherHost.pid !== host.lastServerPid;
      if (host.budget.afterFailure(error)) {
        if (hasMoved) windows.showPage(host, { state: 'connecting', serverStopped: true });
        this.#reconnectLater(host);
        return;
      }
      this.#endReopening(host);
      const serverStopped = hasMoved || error.code === 'LS_STOPPED';
      const detail = userMessage(error, host.label);
      windows.showPage(host, { state: 'disconnected', detail, serverStopped });
    }
  }

  /** To be called when the first connect of a host's reopened windows has ended. */
  #endReopening({ hostId }: HostEntry): void {
    for (const window of windowsForHost(hostId)) this.#options.reopening.delete(window);
  }

  /** Gives up a connection that was lost while the computer slept. ssh would need 45 seconds to notice. */
  async #checkAfterWaking(host: HostEntry, link: UpLink): Promise<void> {
    try {
      if (await link.connection.isResponsive(RESUME_CHECK_TIMEOUT_MS)) return;
      const message = `${host.label} didn't answer after this computer woke up.`;
      const error = new RemoteError('CONNECTION_CLOSED', message, { retryable: true });
      this.#options.connector.drop(host, link, error);
    } catch (error) {
      console.warn(`[SSH] Could not check ${host.label} after waking:`, error);
    }
  }
}
