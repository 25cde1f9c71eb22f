import { EventEmitter } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { unexpected } from '../../util/unexpected.ts';
import type { DiscoveryRecord, ServerFeature } from '../bootstrap/protocol.ts';
import { parseSshDestination } from '../destination.ts';
import { type ServerProcess, serverOf } from '../displace.ts';
import { cancelled, errorMessage, RemoteError, toRemoteError } from '../errors/remoteError.ts';
import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';
import { REMOTE_CONNECT_TIMEOUT_SEC, REMOTE_UPLOAD_TIMEOUT_SEC } from '../remoteServer.ts';
import { RemoteSidecarRoutes } from '../sidecars/sidecarRoutes.ts';
import { SignInRelay, type SignInRelayOptions } from '../signIn/signInRelay.ts';
import { countTerminals, countTrajectories } from './answers.ts';
import { ConnectionLog } from './connectionLog.ts';
import { serverCertificate } from './serverCertificate.ts';
import { type ReachedServer, SshAttempt, type SshRunOptions } from './sshAttempt.ts';
import type { Transport } from './transport.ts';
import { type CallOptions, type RemoteLsAnswer, TunnelledServer } from './tunnelledServer.ts';

const DEFAULT_CONNECT_TIMEOUT_MS = REMOTE_CONNECT_TIMEOUT_SEC * 1000;
const HEALTH_TIMEOUT_MS = 20_000;
const HEALTH_REQUEST_TIMEOUT_MS = 3000;
const HEALTH_PAUSE_MS = 500;
/** Timeout for the call that stops the server, and again for the server's exit. */
const STOP_TIMEOUT_MS = 10_000;
const ACTIVITY_TIMEOUT_MS = 10_000;
/** Longer lists of conversations aren't parsed, as that would block the main process. */
const MAX_TRAJECTORIES_BYTES = 4 * 2 ** 20;
const MAX_TERMINALS_BYTES = 2 ** 20;
/** How long a sign-in token is kept out of the log: each reload of a page creates another one. */
const UI_TOKEN_LIFE_MS = 60_000;
/** Requests through a dying ssh fail this long before the connection itself ends. */
const MINT_DROP_GRACE_MS = 500;

type SignInOptions = Pick<
  SignInRelayOptions,
  'openExternal' | 'confirmOrganizationSignIn' | 'confirmLoopbackSignIn' | 'onSignedIn'
>;

export interface SshConnectionOptions extends SshRunOptions, SignInOptions {
  /** The host as the user typed or picked it. */
  destination: string;
  /** The host's name in all texts. */
  label?: string;
  createTransport: (socksPort: number) => Promise<Transport>;
  /** The page that the browser shows after a successful sign-in of the host. */
  signInSuccessUrl?: string;
  log?: (line: string) => void;
  connectTimeoutMs?: number;
}

export interface SshSession {
  /** Address of the server's page, to be loaded through the SOCKS port. */
  url: string;
  socksPort: number;
  discovery: DiscoveryRecord;
  /** The server version that this application installs. */
  expectedVersion: string;
  /** Fingerprint of the server's self-signed certificate, if it could be read. */
  certificate?: string;
}

interface SshConnectionEvents {
  status: [text: string];
  /** A ready connection has ended. Unless the code is `LS_STOPPED`, the server runs on. */
  disconnected: [error: RemoteError];
  /** A sign-in that the host asked for wasn't opened, or its callback can't reach the host. */
  signInError: [error: RemoteError];
}

type SshConnectionState = 'idle' | 'connecting' | 'ready' | 'closed' | 'failed';

const notConnected = () => new RemoteError('CONNECTION_CLOSED', 'Not connected.');

/**
 * One connection to a host by the user's ssh, and to the language server that runs there. It connects
 * at most once. The server outlives the connection, and the next one attaches to it again.
 */
export class SshConnection extends EventEmitter<SshConnectionEvents> {
  readonly destination: string;
  readonly label: string;
  /** Ports of the host's sidecars, which serve the plug-ins' pages in its windows. */
  readonly sidecars = new RemoteSidecarRoutes(() => this.#server);
  readonly #options: SshConnectionOptions;
  readonly #log: ConnectionLog;
  readonly #signIns: SignInRelay;
  #lastStatus = '';
  #state: SshConnectionState = 'idle';
  /** When `connect` gives up, by `performance.now()`. */
  #deadline = 0;
  /** Aborted when the connection ends, for whatever reason. No step may begin after that. */
  readonly #closing = new AbortController();
  #attempt?: SshAttempt;
  #transport?: Transport;
  #session?: SshSession;
  #features: readonly ServerFeature[] = [];
  #tornDown?: Promise<void>;
  #disposing?: Promise<void>;

  constructor(options: SshConnectionOptions) {
    super();
    const { destination, label } = parseSshDestination(options.destination);
    this.#options = options;
    this.destination = destination;
    this.label = options.label ?? label;
    this.#log = new ConnectionLog(this.label, options.log);
    this.#signIns = new SignInRelay({
      openExternal: options.openExternal,
      confirmOrganizationSignIn: options.confirmOrganizationSignIn,
      confirmLoopbackSignIn: options.confirmLoopbackSignIn,
      onSignedIn: options.onSignedIn,
      successUrl: options.signInSuccessUrl,
      destination,
      label: this.label,
      closing: this.closedSignal,
      fetch: async (url, init) => {
        if (!this.#tunnel) throw notConnected();
        return this.#tunnel.fetch(url, init);
      },
      log: (line) => this.#log.write(line),
      onError: (error) => this.emit('signInError', error),
    });
  }

  get state(): SshConnectionState {
    return this.#state;
  }

  get closedSignal(): AbortSignal {
    return this.#closing.signal;
  }

  /** Whether the server's page needs a one-time token. */
  get uiBootstrap(): boolean {
    return this.#features.includes('ui-bootstrap');
  }

  /** Sends requests to the host's sidecars. */
  get sidecarFetch(): Transport['sidecars'] | undefined {
    return this.#state === 'ready' ? this.#tunnel?.sidecars : undefined;
  }

  async connect(): Promise<SshSession> {
    if (this.#state !== 'idle') {
      throw new Error('SshConnection.connect() can only be called once');
    }
    this.#state = 'connecting';
    this.#deadline =
      performance.now() + (this.#options.connectTimeoutMs ?? DEFAULT_CONNECT_TIMEOUT_MS);
    const decided = new AbortController();
    try {
      const session = await Promise.race([
        this.#reach(),
        // Rejects on a cancel, too, even if a step hangs, such as reading from a lost network drive.
        this.#passDeadline(AbortSignal.any([decided.signal, this.closedSignal])),
      ]);
      if (this.#disposing) throw cancelled();
      return session;
    } catch (error) {
      if (!this.#disposing && !(error instanceof RemoteError)) unexpected(error);
      // An ssh that was killed on purpose reports misleading errors.
      const failure = this.#disposing ? cancelled() : toRemoteError(error);
      await this.#teardown();
      this.#session = undefined;
      this.#state = this.#disposing ? 'closed' : 'failed';
      throw failure;
    } finally {
      decided.abort();
    }
  }

  /** Ends ssh and all else on this computer. The host's server runs on. */
  dispose(): Promise<void> {
    this.#disposing ??= this.#dispose();
    return this.#disposing;
  }

  /** Calls a method of the host's language server. The answer isn't checked. */
  async callRemoteLs(
    method: string,
    body: unknown = {},
    options?: CallOptions,
  ): Promise<RemoteLsAnswer> {
    if (!/^[A-Z][A-Za-z\d]{0,99}$/.test(method)) {
      throw new Error(`Invalid language server method: ${method}`);
    }
    const server = this.#server;
    if (!server?.hasHttpPort) throw notConnected();
    return server.call(method, body, options);
  }

  /**
   * How many conversations and terminals the server has, undefined where that is unknown. Any of
   * them may be at work, so only a server with none of either can be stopped without a loss.
   */
  async remoteActivity(): Promise<{ trajectories?: number; terminals?: number }> {
    const [trajectories, terminals] = await Promise.all([
      this.#askRemoteLs(
        'GetAllRillowTrajectories',
        'conversations',
        countTrajectories,
        MAX_TRAJECTORIES_BYTES,
      ),
      this.#askRemoteLs('ListTerminals', 'open terminals', countTerminals, MAX_TERMINALS_BYTES),
    ]);
    return { trajectories, terminals };
  }

  /** Stops the host's language server. */
  async stopRemoteServer(): Promise<void> {
    const { label } = this;
    const server = this.#server;
    if (!server) throw notConnected();
    const refuse = (message: string) => new RemoteError('UNKNOWN', message);
    if (!server.hasHttpPort) {
      throw refuse(`The Quorvane server on ${label} has no HTTP port to stop it through.`);
    }
    let dropped: RemoteError | undefined;
    const note = (error: RemoteError) => {
      dropped = error;
    };
    this.on('disconnected', note);
    try {
      const answer = await server.exit(STOP_TIMEOUT_MS).catch(errorMessage);
      if (answer === 200) return;
      if (typeof answer === 'number') {
        throw refuse(`The Quorvane server on ${label} refused to stop (HTTP ${answer}).`);
      }
      // The server may have exited before it answered, which the host's script then reports.
      await this.#untilClosed(STOP_TIMEOUT_MS);
      if (dropped?.code === 'LS_STOPPED') return;
      if (dropped) throw dropped;
      if (this.#disposing) throw cancelled();
      const why = answer && ` (${this.#log.redact(sanitizeRemoteText(answer))})`;
      throw refuse(`Could not confirm that the Quorvane server on ${label} stopped${why}.`);
    } finally {
      this.off('disconnected', note);
    }
  }

  /** A one-time token with which the server's page signs in, if it needs one. */
  async mintUiBootstrapToken(): Promise<string | undefined> {
    if (!this.uiBootstrap) return undefined;
    const server = this.#server;
    if (!server) throw cancelled();
    const minted = await this.#mint(server);
    if ('token' in minted) {
      this.#log.hide(minted.token, UI_TOKEN_LIFE_MS);
      return minted.token;
    }
    const { refusal } = minted;
    this.#log.write(`The Quorvane server gave no UI token: ${refusal}.`);
    throw new RemoteError(
      'UNKNOWN',
      `The Quorvane server on ${this.label} didn't give this window a sign-in token (${refusal}).`,
      { explainsItself: true },
    );
  }

  /** Whether the server still answers: after a sleep, ssh takes 45 s to notice a dead connection. */
  async isResponsive(timeoutMs: number): Promise<boolean> {
    const server = this.#server;
    if (!server?.hasHttpPort) return server !== undefined;
    try {
      const status = await server.health(timeoutMs);
      if (status !== 200) this.#log.write(`The Quorvane server answered HTTP ${status}.`);
      return status === 200;
    } catch (error) {
      this.#log.write(`The Quorvane server didn't answer: ${errorMessage(error)}`);
      return false;
    }
  }

  /** Opens an address from the host's window in the system's browser, if hosts may open it. */
  openFromWindow(url: string): Promise<void> {
    return this.#signIns.openFromWindow(url);
  }

  /** Undefined once ssh has exited, since any program on this computer can then take its port. */
  get #tunnel(): Transport | undefined {
    return this.#attempt?.sshExited ? undefined : this.#transport;
  }

  /** The host's language server, while it can be reached. */
  get #server(): TunnelledServer | undefined {
    if (this.#state !== 'ready' || !this.#tunnel || !this.#session) return undefined;
    return new TunnelledServer(this.#tunnel, this.#session.discovery);
  }

  async #reach(): Promise<SshSession> {
    const { attempt, reached } = await this.#runSsh();
    const session = await Promise.race([
      this.#openSession(reached),
      attempt.lost.then((error) => Promise.reject(error)),
    ]);
    // Another program may have taken ssh's port and answered in the server's place.
    if (attempt.sshExited) throw await attempt.lost;
    this.#throwIfClosed();
    this.#features = reached.features;
    this.#session = session;
    this.#state = 'ready';
    void attempt.lost.then((error) => this.#drop(error));
    return session;
  }

  /** Runs ssh, and once more if only a port forward in the user's configuration has failed. */
  async #runSsh(): Promise<{ attempt: SshAttempt; reached: ReachedServer }> {
    const first = this.#newAttempt({ exitOnForwardFailure: true });
    try {
      return { attempt: first, reached: await first.run() };
    } catch (error) {
      if (this.closedSignal.aborted || !first.canDoWithoutForwards) throw error;
    }
    this.#log.write('A port forward failed; trying again without ExitOnForwardFailure.');
    await first.stop();
    this.#throwIfClosed();
    const second = this.#newAttempt({ exitOnForwardFailure: false });
    return { attempt: second, reached: await second.run() };
  }

  #newAttempt({ exitOnForwardFailure }: { exitOnForwardFailure: boolean }): SshAttempt {
    const { destination, label } = this;
    const options = { ...this.#options, destination, label, log: this.#log, exitOnForwardFailure };
    const attempt = new SshAttempt(options);
    attempt.on('status', (text) => this.#showStatus(text));
    attempt.on('prompt', (open) =>
      this.emit('status', open ? 'Waiting for your answer…' : this.#lastStatus),
    );
    attempt.on('upload', () => {
      this.#deadline += REMOTE_UPLOAD_TIMEOUT_SEC * 1000;
    });
    attempt.on('openUrl', (url) => void this.#signIns.handleOpenUrl(url));
    attempt.on('exit', () => void this.#transport?.close().catch(() => {}));
    this.#attempt = attempt;
    return attempt;
  }

  async #openSession({ discovery, socksPort }: ReachedServer): Promise<SshSession> {
    const { createTransport, server } = this.#options;
    this.#showStatus(`Connecting to the Quorvane server on ${this.label}…`);
    const transport = await createTransport(socksPort);
    if (this.closedSignal.aborted) transport.close().catch(() => {});
    this.#throwIfClosed();
    this.#transport = transport;
    const reached = new TunnelledServer(transport, discovery);
    if (reached.hasHttpPort) await this.#waitHealthy(reached, serverOf(discovery));
    // Read last, since a server that is still starting may not listen on its HTTPS port yet.
    const certificate = await serverCertificate(socksPort, discovery.httpsPort);
    const url = `https://127.0.0.1:${discovery.httpsPort}/`;
    const expectedVersion = server.artifacts.version;
    return { url, socksPort, discovery, expectedVersion, certificate };
  }

  /** Ends a connection that was ready. ssh itself may run on until `dispose`. */
  #drop(error: RemoteError): void {
    if (this.#state !== 'ready' || this.closedSignal.aborted) return;
    this.#log.write(`Disconnected from ${this.label}: ${error.message}`);
    this.#session = undefined;
    this.#closing.abort();
    this.#state = 'closed';
    void this.#closeTransport();
    this.emit('disconnected', error);
  }

  #throwIfClosed(): void {
    if (this.closedSignal.aborted) throw cancelled();
  }

  /** Waits until the connection ends, but no longer than the given time. */
  async #untilClosed(milliseconds: number): Promise<void> {
    await sleep(milliseconds, undefined, { signal: this.closedSignal }).catch(() => {});
  }

  #showStatus(text: string): void {
    if (text === this.#lastStatus) return;
    this.#lastStatus = text;
    this.#log.write(text);
    this.emit('status', text);
  }

  async #passDeadline(signal: AbortSignal): Promise<never> {
    for (;;) {
      const left = this.#deadline - performance.now();
      if (left <= 0) {
        throw new RemoteError('CONNECTION_FAILED', `Timed out connecting to ${this.label}.`);
      }
      await sleep(left, undefined, { signal });
    }
  }

  async #waitHealthy(server: TunnelledServer, deafServer: ServerProcess): Promise<void> {
    const end = performance.now() + HEALTH_TIMEOUT_MS;
    let miss = '';
    while (performance.now() < end && !this.closedSignal.aborted) {
      try {
        const status = await server.health(HEALTH_REQUEST_TIMEOUT_MS);
        if (status === 200) return;
        miss = `HTTP ${status}`;
      } catch (error) {
        miss = errorMessage(error);
      }
      // ssh reports a refused forward only on stderr.
      if (/administratively prohibited/i.test(this.#attempt?.stderr.tail ?? '')) {
        throw new RemoteError(
          'FORWARDING_PROHIBITED',
          'The SSH server does not allow port forwarding (AllowTcpForwarding).',
        );
      }
      await this.#untilClosed(HEALTH_PAUSE_MS);
    }
    this.#throwIfClosed();
    const why = sanitizeRemoteText(miss, 200);
    throw new RemoteError(
      'LS_START_FAILED',
      `The Quorvane server on ${this.label} did not respond through the SSH tunnel (${why}).`,
      // Before a reconnect, the server has answered: the network is more likely at fault.
      { retryable: this.#options.attachOnly, explainsItself: true, deafServer },
    );
  }

  async #askRemoteLs<T>(
    method: string,
    what: string,
    read: (body: unknown) => T | undefined,
    maxBytes: number,
  ): Promise<T | undefined> {
    const problem = `Can't tell whether the Quorvane server has ${what}`;
    try {
      const options = { timeoutMs: ACTIVITY_TIMEOUT_MS, maxBytes };
      const { status, body } = await this.callRemoteLs(method, {}, options);
      const value = status === 200 ? read(body) : undefined;
      if (value === undefined) this.#log.write(`${problem} (HTTP ${status}).`);
      return value;
    } catch (error) {
      this.#log.write(`${problem}: ${errorMessage(error)}`);
      return undefined;
    }
  }

  async #mint(server: TunnelledServer): Promise<{ token: string } | { refusal: string }> {
    if (!server.hasHttpPort) return { refusal: 'it has no HTTP port' };
    try {
      return await server.mintUiToken();
    } catch (error) {
      await this.#untilClosed(MINT_DROP_GRACE_MS);
      if (this.#disposing || this.#state !== 'ready' || this.#attempt?.sshExited) throw cancelled();
      return { refusal: sanitizeRemoteText(errorMessage(error), 200) };
    }
  }

  async #closeTransport(): Promise<void> {
    await this.#signIns.close();
    const transport = this.#transport;
    this.#transport = undefined;
    await transport?.close().catch(() => {});
  }

  #teardown(): Promise<void> {
    this.#tornDown ??= this.#endAll();
    return this.#tornDown;
  }

  async #endAll(): Promise<void> {
    // ssh is signalled first, as the application may be quitting.
    const stopped = this.#attempt?.stop();
    this.#closing.abort();
    await Promise.all([stopped, this.#closeTransport()]);
  }

  async #dispose(): Promise<void> {
    await this.#teardown();
    await this.#signIns.settled;
    if (this.#state !== 'failed') this.#state = 'closed';
    this.removeAllListeners();
  }
}
