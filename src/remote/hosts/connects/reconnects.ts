import { type BrowserWindow, powerMonitor } from 'electron';
import { windowsForHost } from '../../../windows/backends.ts';
import { tellsOfRestart } from '../../connection/hostTexts.ts';
import { RemoteError, toRemoteError } from '../../errors/remoteError.ts';
import { sanitizeRemoteText } from '../../errors/sanitizeRemoteText.ts';
import { userMessage } from '../../errors/userTexts.ts';
import { isTeardown, logError } from '../failures.ts';
import type { HostEntry, Hosts, UpLink } from '../hostEntry.ts';
import type { HostOfWindow, SshWindows } from '../windows/sshWindows.ts';
import type { Connects } from './connects.ts';
import type { Displacing } from './displacing.ts';

/** How long a session may take to answer once the computer has woken up. */
const RESUME_CHECK_TIMEOUT_MS = 8000;
const MAX_PAGE_DETAIL_CHARS = 300;

interface ReconnectsOptions {
  hosts: Hosts;
  connects: Connects;
  displacing: Displacing;
  windows: SshWindows;
}

/** Brings hosts back whose connection has ended, by itself or when the user asks for it. */
export class Reconnects {
  readonly #options: ReconnectsOptions;
  #watchesSleep = false;

  constructor(options: ReconnectsOptions) {
    this.#options = options;
  }

  /** From the first host on: whoever never connects to one doesn't need to know of sleep. */
  watchSleep(): void {
    if (this.#watchesSleep) return;
    this.#watchesSleep = true;
    powerMonitor.on('resume', this.#onResume);
  }

  dispose(): void {
    if (this.#watchesSleep) powerMonitor.off('resume', this.#onResume);
  }

  /** A host has come up, however it did. */
  connected(host: HostEntry): void {
    clearTimeout(host.reconnectTimer);
    host.reconnectTimer = undefined;
    host.budget.connected();
  }

  /** A session has ended that was up for so long. */
  onDisconnected(host: HostEntry, error: RemoteError, sessionMs: number): void {
    const { hosts, windows } = this.#options;
    const serverStopped = error.code === 'LS_STOPPED';
    // Whoever has stopped the server closes its windows.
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

  /** Connects a window's host, as its user has asked: with questions, and with a new server if need be. */
  async reconnect(
    { hostId, label, configFile }: HostOfWindow,
    window: BrowserWindow,
    { isAtStart = false } = {},
  ) {
    const { hosts, displacing, windows } = this.#options;
    if (windowsForHost(hostId).length === 0) return;
    const host = hosts.get(hostId) ?? hosts.entryFor(label, configFile);
    const { link } = host;
    if (link.state === 'up') {
      await windows.showPageIn(window, host, { state: 'connecting' });
      return windows.loadSession(host, link, window);
    }
    windows.showPage(host, { state: 'connecting' });
    const onStatus = (text: string) => {
      if (tellsOfRestart(text, host.label)) windows.showPage(host, { state: 'restarting' });
    };
    try {
      await displacing.connectOrTakeOver(host, { promptParent: window, onStatus });
      void displacing.afterConnect(host);
    } catch (failure) {
      const { code, retryable } = toRemoteError(failure);
      // The computer may have started before its network.
      if (isAtStart && code === 'CONNECTION_FAILED' && retryable && !host.disposed) {
        logError(host, 'Reconnect failed', failure);
        this.#reconnectLater(host);
        return;
      }
      windows.showFailure(host, 'Reconnect failed', failure);
    }
  }

  /** The computer has woken up, perhaps in another network. */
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

  /** Only finds a running server: somebody may have stopped it on purpose. */
  async #reconnectNow(host: HostEntry): Promise<void> {
    const { connects, windows } = this.#options;
    clearTimeout(host.reconnectTimer);
    host.reconnectTimer = undefined;
    try {
      await connects.connectEntry(host, { attachOnly: true });
    } catch (failure) {
      const error = toRemoteError(failure);
      if (host.disposed || isTeardown(error)) return;
      logError(host, 'Reconnect failed', failure);
      const { otherHost } = error;
      // The home's server is another one by now: that of the windows was taken over.
      const hasMoved = otherHost !== undefined && otherHost.pid !== host.lastServerPid;
      if (host.budget.afterFailure(error)) {
        if (hasMoved) windows.showPage(host, { state: 'connecting', serverStopped: true });
        this.#reconnectLater(host);
        return;
      }
      const serverStopped = hasMoved || error.code === 'LS_STOPPED';
      const detail = userMessage(error, host.label);
      windows.showPage(host, { state: 'disconnected', detail, serverStopped });
    }
  }

  /** ssh itself would need three times as long to notice a connection that died in its sleep. */
  async #checkAfterWaking(host: HostEntry, link: UpLink): Promise<void> {
    try {
      if (await link.connection.isResponsive(RESUME_CHECK_TIMEOUT_MS)) return;
      const message = `${host.label} didn't answer after this computer woke up.`;
      const error = new RemoteError('CONNECTION_CLOSED', message, { retryable: true });
      this.#options.connects.drop(host, link, error);
    } catch (error) {
      console.warn(`[SSH] Could not check ${host.label} after waking:`, error);
    }
  }
}
