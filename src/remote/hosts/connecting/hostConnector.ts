import type { BaseWindow } from 'electron';
import { canPrompt } from '../../askpass/prompts.ts';
import type { ArtifactsLookup } from '../../bootstrap/serverArtifacts.ts';
import type { SshConnection, SshSession } from '../../connection/sshConnection.ts';
import type { ConnectionInputs } from '../../connectionInputs.ts';
import { type Displace, displaceKey, type ServerProcess, serverOf } from '../../displace.ts';
import { cancelled, type RemoteError, toRemoteError } from '../../errors/remoteError.ts';
import { sanitizeRemoteText } from '../../errors/sanitizeRemoteText.ts';
import type { PromptTurns } from '../../prompts/promptTurns.ts';
import { isTeardown, logError } from '../failures.ts';
import type { HostEntry, HostLink, Hosts, UpLink } from '../hostEntry.ts';
import type { KeptServers } from './keptServers.ts';

/** What a connect may do on the host, and how. */
export interface ConnectRights {
  /** Whether to connect only to a running server: none is installed, started or stopped. */
  attachOnly: boolean;
  /** Windows on which ssh's prompts may show. Callers that join the connect add theirs. Without any, ssh can't prompt. */
  promptParents?: BaseWindow[];
  /** The running server to stop first, with the user's consent. */
  displace?: Displace;
  /** Whether ssh prompts again for what the user has answered before, as the answer came too late. */
  asksAgain?: boolean;
}

/** A running connect, which other callers can join. */
export interface ConnectAttempt extends ConnectRights {
  session: Promise<SshSession>;
}

export interface ConnectOptions {
  onStatus?: (text: string) => void;
  attachOnly?: boolean;
  promptParent?: BaseWindow;
  displace?: Displace;
}

/** Makes the connection for one connect. */
export type CreateConnection = (
  host: HostEntry,
  rights: ConnectRights,
  inputs: { env: NodeJS.ProcessEnv; server: ArtifactsLookup },
) => SshConnection;

interface HostConnectorOptions {
  hosts: Hosts;
  inputs: Pick<ConnectionInputs, 'loginShellEnv' | 'serverFor'>;
  keptServers: KeptServers;
  createConnection: CreateConnection;
  prompts: Pick<PromptTurns, 'watch'>;
  /** Sends the requests of a host's windows through its new connection. Awaited before any window loads. */
  route: (host: HostEntry, session: SshSession) => Promise<void>;
  onConnected: (host: HostEntry, link: UpLink) => void;
  /** Called when a host's connection was lost. */
  onDisconnected: (host: HostEntry, error: RemoteError, sessionMs: number) => void;
}

/** Whether a running connect may do everything that another caller wants it to. */
const suffices = (attempt: ConnectAttempt, { attachOnly, promptParent }: ConnectOptions) =>
  (attachOnly || !attempt.attachOnly) && (!promptParent || attempt.promptParents !== undefined);

/**
 * Connects hosts, with one attempt at a time for each. Callers that want the same host join its running attempt. If that
 * may do less than they may, theirs follows when it fails.
 */
export class HostConnector {
  readonly #options: HostConnectorOptions;

  constructor(options: HostConnectorOptions) {
    this.#options = options;
  }

  /** Connects a host, unless it is connected already, and returns its session. */
  async connectEntry(host: HostEntry, options: ConnectOptions = {}): Promise<SshSession> {
    const { onStatus, ...wanted } = options;
    if (!canPrompt()) delete wanted.promptParent;
    if (wanted.promptParent) this.#options.prompts.watch(wanted.promptParent);
    // Callers may pass the same function twice, and each call removes only its own listener.
    const listener = (text: string) => onStatus?.(text);
    host.statusListeners.add(listener);
    try {
      return await this.#obtain(host, wanted);
    } finally {
      host.statusListeners.delete(listener);
    }
  }

  async #obtain(host: HostEntry, options: ConnectOptions): Promise<SshSession> {
    if (host.link.state === 'up') return host.link.session;
    try {
      return await this.#joinAttempt(host, options).session;
    } catch (error) {
      const { displace: _, ...rest } = options;
      // A connect that stops a server has replaced this attempt, and may have finished by now.
      const wasReplaced = isTeardown(toRemoteError(error)) && !host.disposed;
      // A caller with more rights may have started the next attempt. Join it only if its rights suffice: otherwise the
      // two callers would go on to follow each other's attempts without end.
      const canJoin = host.attempt && suffices(host.attempt, rest);
      if (!wasReplaced && !canJoin) throw error;
      return this.#obtain(host, rest);
    }
  }

  #joinAttempt(host: HostEntry, options: ConnectOptions): ConnectAttempt {
    const { attachOnly = false, promptParent, displace } = options;
    const running = host.attempt;
    const isSameWork =
      !displace || (running?.displace && displaceKey(running.displace) === displaceKey(displace));
    const current = isSameWork ? running : undefined;
    if (current && suffices(current, options)) {
      if (promptParent) current.promptParents?.push(promptParent);
      return current;
    }
    const rights = { attachOnly, promptParents: promptParent && [promptParent], displace };
    const session = current
      ? this.#afterAttempt(host, current, rights)
      : this.#openConnection(host, rights);
    const attempt: ConnectAttempt = {
      ...rights,
      // Cleared before any caller continues, since one that still found this attempt would wait for it again.
      session: session.finally(() => {
        if (host.attempt === attempt) host.attempt = undefined;
      }),
    };
    host.attempt = attempt;
    return attempt;
  }

  /** Waits for an attempt with fewer rights, and tries again if it failed for lack of them. */
  async #afterAttempt(
    host: HostEntry,
    previous: ConnectAttempt,
    { displace: _, ...rights }: ConnectRights,
  ): Promise<SshSession> {
    try {
      return await previous.session;
    } catch (error) {
      const { code } = toRemoteError(error);
      const mayStartNow = previous.attachOnly && !rights.attachOnly;
      const mayAskNow = !previous.promptParents && rights.promptParents;
      const helps =
        (mayStartNow && code === 'LS_STOPPED') ||
        (mayAskNow && (code === 'AUTH_FAILED' || code === 'HOSTKEY_REJECTED'));
      if (!helps) throw error;
    }
    return this.#openConnection(host, rights);
  }

  /** Connects. If an older server can't be replaced, connects to that server instead. */
  async #openConnection(host: HostEntry, rights: ConnectRights): Promise<SshSession> {
    const { displace } = rights;
    try {
      return await this.#connect(host, rights);
    } catch (failure) {
      const error = toRemoteError(failure);
      const canDoWithout = displace?.kind === 'replace' && !host.disposed;
      if (!canDoWithout || error.code === 'CANCELLED') throw error;
      logError(host, 'Could not restart the SSH server', failure);
      return this.#doWithOlderServer(host, rights, displace.server, error);
    }
  }

  /** Connects to the server that couldn't be replaced, or starts one if that server has ended. */
  async #doWithOlderServer(
    host: HostEntry,
    { promptParents }: ConnectRights,
    server: ServerProcess,
    error: RemoteError,
  ): Promise<SshSession> {
    this.#options.keptServers.keepServer(host, server, 'failed');
    const session = await this.#connect(host, { attachOnly: false, promptParents });
    const running = serverOf(session.discovery);
    if (running.version !== session.expectedVersion) {
      host.olderServer = { kind: 'not replaced', server: running, error };
    }
    return session;
  }

  /** Connects once more if the host has closed the login, after two minutes by default, while the user typed a password. */
  async #connect(host: HostEntry, rights: ConnectRights): Promise<SshSession> {
    const { answeredPrompts } = host;
    try {
      return await this.#connectOnce(host, rights);
    } catch (error) {
      const hasAnswered = host.answeredPrompts > answeredPrompts;
      const isLost = toRemoteError(error).code === 'CONNECTION_CLOSED' && hasAnswered;
      if (!isLost || host.disposed) throw error;
      return this.#connectOnce(host, { ...rights, asksAgain: true });
    }
  }

  async #connectOnce(host: HostEntry, rights: ConnectRights): Promise<SshSession> {
    const { hosts, inputs, createConnection, route, onConnected } = this.#options;
    const [loginEnv, server] = await Promise.all([
      inputs.loginShellEnv(),
      inputs.serverFor(rights.attachOnly),
    ]);
    if (host.disposed) throw cancelled();
    // Another attempt has connected the host meanwhile.
    if (host.link.state === 'up') return host.link.session;
    hosts.disconnect(host);
    const env = { ...process.env, ...loginEnv };
    const connection = createConnection(host, rights, { env, server });
    const link: HostLink = { state: 'connecting', connection };
    host.link = link;
    connection.on('status', (text) => {
      for (const listener of host.statusListeners) listener(text);
    });
    const dropped = this.#followDrop(host, connection);
    const check = () => {
      if (host.link !== link) throw cancelled();
      const drop = dropped();
      if (drop) throw drop;
    };
    try {
      const session = await connection.connect();
      check();
      const older = this.#findOlderServer(host, rights, session, server);
      if (older) {
        const { trajectories, terminals } = await connection.remoteActivity();
        check();
        if (trajectories === 0 && terminals === 0) {
          hosts.disconnect(host);
          return await this.#replaceIdle(host, rights, older, session);
        }
        host.olderServer = { kind: 'busy', server: older, terminals };
      }
      await route(host, session);
      check();
      const { origin } = new URL(session.url);
      const up: UpLink = { state: 'up', connection, session, origin, since: Date.now() };
      host.link = up;
      onConnected(host, up);
      return session;
    } catch (error) {
      if (host.link === link) hosts.disconnect(host);
      throw error;
    }
  }

  /** Reports when the connection is lost. The returned function tells the connect whether that has happened already. */
  #followDrop(host: HostEntry, connection: SshConnection): () => RemoteError | undefined {
    let drop: RemoteError | undefined;
    connection.on('disconnected', (error) => {
      drop ??= error;
      const { link } = host;
      if (link.state !== 'up' || link.connection !== connection) return;
      this.drop(host, link, error);
    });
    return () => drop;
  }

  /** Closes a lost connection, unless it was closed already, and reports it. */
  drop(host: HostEntry, link: UpLink, error: RemoteError): void {
    if (host.link !== link) return;
    const why = sanitizeRemoteText(error.message);
    console.warn(`[SSH] Lost connection to ${host.label}: ${why}`);
    this.#options.hosts.disconnect(host);
    this.#options.onDisconnected(host, error, Date.now() - link.since);
  }

  #findOlderServer(
    host: HostEntry,
    { attachOnly, displace }: ConnectRights,
    session: SshSession,
    server: ArtifactsLookup,
  ): ServerProcess | undefined {
    if (attachOnly || displace?.kind === 'replace') return undefined;
    return this.#options.keptServers.olderServer(host, session, server);
  }

  #replaceIdle(
    host: HostEntry,
    { promptParents }: ConnectRights,
    server: ServerProcess,
    { expectedVersion }: SshSession,
  ): Promise<SshSession> {
    const running = sanitizeRemoteText(server.version, 64);
    console.log(
      `[SSH] ${host.label} runs an older Quorvane server (${running}) with no conversations or terminals; restarting it with ${expectedVersion}.`,
    );
    const displace: Displace = { kind: 'replace', server };
    return this.#openConnection(host, { attachOnly: false, promptParents, displace });
  }
}
