import type { BaseWindow, MessageBoxOptions } from 'electron';
import { windowsForHost } from '../../../windows/backends.ts';
import type { SshSession } from '../../connection/sshConnection.ts';
import { type Displace, type ServerProcess, serverKey, serverOf } from '../../displace.ts';
import { cancelled, type RemoteError, toRemoteError } from '../../errors/remoteError.ts';
import type { RemoteQuestions } from '../../questions/remoteQuestions.ts';
import {
  deafServerSheet,
  type ReplaceOffer,
  replaceFailedSheet,
  restartSheet,
  takeOverSheet,
} from '../../questions/sheets.ts';
import type { HostEntry, Hosts } from '../hostEntry.ts';
import type { SshWindows } from '../windows/sshWindows.ts';
import type { ConnectOptions, HostConnector } from './hostConnector.ts';
import type { KeptServers } from './keptServers.ts';

interface ServerDisplacerOptions {
  hosts: Hosts;
  connector: HostConnector;
  keptServers: KeptServers;
  windows: SshWindows;
  questions: RemoteQuestions;
}

/** Replaces a host's running server by one of this application's release, if the user agrees: its agents stop. */
export class ServerDisplacer {
  readonly #options: ServerDisplacerOptions;

  constructor(options: ServerDisplacerOptions) {
    this.#options = options;
  }

  /**
   * Connects. If that fails because of a running server, asks the user whether to stop it: a server that doesn't answer,
   * or that runs on another machine with the same home directory.
   */
  async connectOrTakeOver(
    host: HostEntry,
    options: Pick<ConnectOptions, 'onStatus' | 'promptParent'>,
  ): Promise<SshSession> {
    const { connector, questions } = this.#options;
    const { promptParent } = options;
    try {
      return await connector.connectEntry(host, options);
    } catch (error) {
      const obstacle = promptParent && obstacleOf(host, toRemoteError(error), promptParent);
      if (!obstacle || host.disposed) throw error;
      const { displace, sheet } = obstacle;
      const { signal } = host.ended;
      const agreed = await questions.askOnce(host, displace, promptParent, sheet, signal);
      if (host.disposed) throw cancelled();
      // Another connect has reached the server meanwhile, and has closed the question.
      if (host.link.state === 'up') return host.link.session;
      if (!agreed) throw error;
      return connector.connectEntry(host, { ...options, displace });
    }
  }

  /** Asks or tells the user about an older server that the last connect has found. Needs the host's window. */
  async afterConnect(host: HostEntry): Promise<void> {
    const { olderServer } = host;
    host.olderServer = undefined;
    const [window] = windowsForHost(host.hostId);
    if (!window || !olderServer || host.link.state !== 'up') return;
    if (olderServer.kind === 'busy') await this.#askToRestart(host, olderServer, window);
    else
      await this.#options.questions.showSheet(window, replaceFailedSheet(host.label, olderServer));
  }

  async #askToRestart(host: HostEntry, offer: ReplaceOffer, window: BaseWindow): Promise<void> {
    const { keptServers, questions } = this.#options;
    const { server } = offer;
    const { link } = host;
    if (link.state !== 'up' || keptServers.reasonFor(host, server)) return;
    const { session, connection } = link;
    if (serverKey(serverOf(session.discovery)) !== serverKey(server)) return;
    const displace: Displace = { kind: 'replace', server };
    const sheet = restartSheet(host.label, offer, session.expectedVersion);
    const agreed = await questions.askOnce(host, displace, window, sheet, connection.closedSignal);
    if (agreed === false) keptServers.keepServer(host, server, 'later');
    // The answer was about the connection of that time.
    if (!agreed || host.link !== link || host.attempt || host.stopPhase) return;
    await this.#restartServer(host, server, window);
  }

  async #restartServer(
    host: HostEntry,
    server: ServerProcess,
    promptParent: BaseWindow,
  ): Promise<void> {
    const { hosts, connector, windows } = this.#options;
    // Disconnected first, so that the server's end causes no automatic reconnect.
    hosts.disconnect(host);
    windows.showPage(host, { state: 'restarting' });
    try {
      await connector.connectEntry(host, { promptParent, displace: { kind: 'replace', server } });
      void this.afterConnect(host);
    } catch (failure) {
      windows.showFailure(host, 'Restart failed', failure);
    }
  }
}

/** The running server that has made a connect fail, if any, and the question whether to stop it. */
function obstacleOf(
  host: HostEntry,
  { otherHost, deafServer }: RemoteError,
  window: BaseWindow,
): { displace: Displace; sheet: MessageBoxOptions } | undefined {
  if (deafServer) {
    return {
      displace: { kind: 'replace', server: deafServer },
      sheet: deafServerSheet(host.label),
    };
  }
  if (!otherHost) return undefined;
  const isOnHostWindow = windowsForHost(host.hostId).some((own) => own === window);
  const sheet = takeOverSheet(host, otherHost, isOnHostWindow);
  return { displace: { kind: 'takeOver', server: otherHost }, sheet };
}
