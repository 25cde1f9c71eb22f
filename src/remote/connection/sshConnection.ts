import { EventEmitter } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AskpassOptions } from '../askpass/relay.ts';
import type { DiscoveryRecord, ServerFeature } from '../bootstrap/protocol.ts';
import type { ArtifactsLookup } from '../bootstrap/serverArtifacts.ts';
import { parseSshDestination } from '../destination.ts';
import type { Displace } from '../displace.ts';
import { errorMessage, RemoteError, toRemoteError } from '../errors/remoteError.ts';
import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';
import { REMOTE_CONNECT_TIMEOUT_SEC } from '../remoteServer.ts';
import { RemoteSidecarRoutes } from '../sidecars/sidecarRoutes.ts';
import { SignInRelay, type SignInRelayOptions } from '../signIn/signInRelay.ts';
import { countTerminals, countTrajectories } from './answers.ts';
import { ConfigCopy } from './configCopy.ts';
import { SshAttempt } from './sshAttempt.ts';
import { SshStderr } from './sshStderr.ts';
import type { Transport } from './transport.ts';
import { type CallOptions, type RemoteLsAnswer, TunnelledServer } from './tunnelledServer.ts';
import type { Fetch } from './upload.ts';

const DEFAULT_CONNECT_TIMEOUT_MS = REMOTE_CONNECT_TIMEOUT_SEC * 1000;
const HEALTH_TIMEOUT_MS = 20_000;
const HEALTH_REQUEST_TIMEOUT_MS = 3000;
const HEALTH_PAUSE_MS = 500;
/** For the answer to the call that stops the server, and again for the server's end. */
const STOP_TIMEOUT_MS = 10_000;
/** The server answers from its memory. */
const ACTIVITY_TIMEOUT_MS = 10_000;
const MAX_TERMINALS_BYTES = 2 ** 20;
/** A request through a dying ssh fails a moment before the connection shows its end. */
const MINT_DROP_GRACE_MS = 500;

export interface SshConnectionOptions
  extends Pick<
    SignInRelayOptions,
    'openExternal' | 'confirmOrganizationSignIn' | 'confirmLoopbackSignIn' | 'onSignedIn'
  > {
  /** The host as somebody typed or picked it. */
  destination: string;
  configFile?: string;
  /** The host's name in all texts. */
  label?: string;
  server: ArtifactsLookup;
  /** Only finds a running server, as an automatic reconnect does. */
  attachOnly?: boolean;
  displace?: Displace;
  /** Without it ssh can't ask for anything. */
  askpass?: AskpassOptions;
  userDataDir: string;
  /** Name of the server's data folder on the host. */
  appDataDirName: string;
  createTransport: (socksPort: number) => Promise<Transport>;
  /** Where a good sign-in of the host leads the browser. */
  signInSuccessUrl?: string;
  env?: NodeJS.ProcessEnv;
  /** Downloads the server for a host that can't. */
  fetch: Fetch;
  log?: (line: string) => void;
  sshBin?: string;
  connectTimeoutMs?: number;
  overrides?: { firstLineTimeoutMs?: number };
}

export interface SshSession {
  /** The server's page, as seen through the tunnel. */
  url: string;
  socksPort: number;
  discovery: DiscoveryRecord;
  /** What this application would install. */
  expectedVersion: string;
}

interface SshConnectionEvents {
  status: [text: string];
  /** A ready connection has ended. Unless the code is `LS_STOPPED`, the server runs on. */
  disconnected: [error: RemoteError];
  /** A sign-in that the host asked for was not opened, or can't come back to it. */
  signInError: [error: RemoteError];
}

export type SshConnectionState = 'idle' | 'connecting' | 'ready' | 'closed' | 'failed';

const cancelled = () => new RemoteError('CANCELLED', 'Connection cancelled.');
const notConnected = () => new RemoteError('CONNECTION_CLOSED', 'Not connected.');

/**
 * One run of the user's ssh to a host, and the language server at its far end. It connects at most
 * once; the server outlives it, and the next connection finds it again.
 */
export class SshConnection extends EventEmitter<SshConnectionEvents> {
  readonly opts: SshConnectionOptions;
  readonly destination: string;
  readonly label: string;
  readonly configCopy: ConfigCopy;
  readonly stderr = new SshStderr(this);
  /** Kept out of the log. */
  readonly secrets = new Set<string>();
  /** The host's sidecars, for the pages of its windows. */
  readonly sidecars = new RemoteSidecarRoutes(() => this.#server);
  readonly #signIns: SignInRelay;
  serverFeatures: ServerFeature[] = [];
  lastStatus = '';
  #state: SshConnectionState = 'idle';
  /** When `connect` gives up, by the computer's clock. */
  #deadline = 0;
  /** Aborted once the connection is over, whatever ended it. No step may begin after that. */
  readonly #closing = new AbortController();
  #attempt?: SshAttempt;
  #transport?: Transport;
  #session?: SshSession;
  #tornDown?: Promise<void>;
  #disposing?: Promise<void>;

  constructor(opts: SshConnectionOptions) {
    super();
    const { destination, label } = parseSshDestination(opts.destination);
    this.opts = opts;
    this.destination = destination;
    this.label = opts.label ?? label;
    this.configCopy = new ConfigCopy(opts);
    this.#signIns = new SignInRelay({
      openExternal: opts.openExternal,
      confirmOrganizationSignIn: opts.confirmOrganizationSignIn,
      confirmLoopbackSignIn: opts.confirmLoopbackSignIn,
      onSignedIn: opts.onSignedIn,
      successUrl: opts.signInSuccessUrl,
      label: this.label,
      closing: this.closedSignal,
      fetch: async (url, init) => {
        if (!this.#tunnel) throw notConnected();
        return this.#tunnel.fetch(url, init);
      },
      log: (line) => this.log(line),
      onError: (error) => this.emit('signInError', error),
    });
  }

  get state(): SshConnectionState {
    return this.#state;
  }

  get closedSignal(): AbortSignal {
    return this.#closing.signal;
  }

  get finished(): boolean {
    return this.closedSignal.aborted;
  }

  /** Whether the server's page needs a one-time token. */
  get uiBootstrap(): boolean {
    return this.serverFeatures.includes('ui-bootstrap');
  }

  /** Serves the pages of the host's sidecars. */
  get sidecarFetch(): Transport['sidecars'] | undefined {
    return this.#state === 'ready' ? this.#tunnel?.sidecars : undefined;
  }

  async connect(): Promise<SshSession> {
    if (this.#state !== 'idle') {
      throw new Error('SshConnection.connect() can only be called once');
    }
    this.#state = 'connecting';
    this.#deadline = Date.now() + (this.opts.connectTimeoutMs ?? DEFAULT_CONNECT_TIMEOUT_MS);
    const decided = new AbortController();
    try {
      const session = await Promise.race([
        this.#attemptWithForwardRetry(),
        // A step that hangs, such as reading a file of a lost server, doesn't hold up a cancel.
        this.#passDeadline(AbortSignal.any([decided.signal, this.closedSignal])),
      ]);
      if (this.#disposing) throw cancelled();
      return session;
    } catch (error) {
      // What an ssh says that was ended on purpose means nothing.
      const failure = this.#disposing ? cancelled() : toRemoteError(error);
      await this.#teardown();
      this.#session = undefined;
      this.#state = this.#disposing ? 'closed' : 'failed';
      throw failure;
    } finally {
      decided.abort();
    }
  }

  /** Ends everything on this computer, and leaves the server running. */
  dispose(): Promise<void> {
    this.#disposing ??= this.#dispose();
    return this.#disposing;
  }

  /** The host's script has found or started the server. */
  async onReady(discovery: DiscoveryRecord, socksPort: number): Promise<SshSession> {
    const { label, opts } = this;
    const version = sanitizeRemoteText(discovery.lsVersion, 64);
    this.log(`Remote server ready (pid ${discovery.pid}, version ${version}).`);
    this.status(`Connecting to the Quorvane server on ${label}…`);
    const transport = await opts.createTransport(socksPort);
    if (this.finished) {
      transport.close().catch(() => {});
      throw cancelled();
    }
    this.#transport = transport;
    const server = new TunnelledServer(transport, discovery);
    if (server.hasHttpPort) await this.#waitHealthy(server);
    const url = `https://127.0.0.1:${discovery.httpsPort}/`;
    return { url, socksPort, discovery, expectedVersion: opts.server.artifacts.version };
  }

  becomeReady(session: SshSession): void {
    this.#session = session;
    this.#state = 'ready';
  }

  /** The end of a ready connection. ssh itself may still run, until the owner disposes of this. */
  handleDisconnect(error: RemoteError): void {
    if (this.#state !== 'ready' || this.finished) return;
    this.log(`Disconnected from ${this.label}: ${error.message}`);
    this.#session = undefined;
    this.#closing.abort();
    this.#state = 'closed';
    void this.#closeTransport();
    this.emit('disconnected', error);
  }

  /** A reconnect finds the server that another application may have put in its place. */
  serverGoneError(): RemoteError {
    const message = `The Quorvane server on ${this.label} stopped.`;
    return new RemoteError('LS_STOPPED', message, { retryable: true });
  }

  /** One call of the server's own API. Its answer is not checked. */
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
   * How many conversations and terminals the server has, each missing when it can't tell. Any of
   * them may be at work: only two zeros mean that nothing would be lost with the server.
   */
  async remoteActivity(): Promise<{ trajectories?: number; terminals?: number }> {
    const [trajectories, terminals] = await Promise.all([
      this.#askRemoteLs('GetAllRillowTrajectories', 'conversations', countTrajectories),
      this.#askRemoteLs('ListTerminals', 'open terminals', countTerminals, MAX_TERMINALS_BYTES),
    ]);
    return { trajectories, terminals };
  }

  /** Ends the server itself. */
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
      // It may have ended before it answered, which the host's script then reports.
      await this.untilClosed(STOP_TIMEOUT_MS);
      if (dropped?.code === 'LS_STOPPED') return;
      if (dropped) throw dropped;
      if (this.#disposing) throw cancelled();
      const why = answer && ` (${this.redact(sanitizeRemoteText(answer))})`;
      throw refuse(`Could not confirm that the Quorvane server on ${label} stopped${why}.`);
    } finally {
      this.off('disconnected', note);
    }
  }

  /** A token for one load of the server's page, if the page needs one. */
  async mintUiBootstrapToken(): Promise<string | undefined> {
    if (!this.uiBootstrap) return undefined;
    const server = this.#server;
    if (!server) throw cancelled();
    const minted = await this.#mint(server);
    if ('token' in minted) {
      this.secrets.add(minted.token);
      return minted.token;
    }
    const { refusal } = minted;
    this.log(`The Quorvane server gave no UI token: ${refusal}.`);
    throw new RemoteError(
      'UNKNOWN',
      `The Quorvane server on ${this.label} didn't give this window a sign-in token (${refusal}).`,
      { explainsItself: true },
    );
  }

  /** Whether the server still answers: after a sleep ssh takes a while to notice a dead connection. */
  async isResponsive(timeoutMs: number): Promise<boolean> {
    const server = this.#server;
    if (!server?.hasHttpPort) return server !== undefined;
    try {
      const status = await server.health(timeoutMs);
      if (status !== 200) this.log(`The Quorvane server answered HTTP ${status}.`);
      return status === 200;
    } catch (error) {
      this.log(`The Quorvane server didn't answer: ${errorMessage(error)}`);
      return false;
    }
  }

  /** Opens what the host's window wants opened outside, if a host may have that. */
  openFromWindow(url: string): Promise<void> {
    return this.#signIns.openFromWindow(url);
  }

  /** Opens a sign-in of the host's language server. */
  handleOpenUrl(url: string): Promise<void> {
    return this.#signIns.handleOpenUrl(url);
  }

  throwIfCancelled(): void {
    if (this.finished) throw cancelled();
  }

  /** Gives `connect` more time. */
  postponeDeadline(milliseconds: number): void {
    this.#deadline += milliseconds;
  }

  /** Waits for the connection's end, but no longer than this. */
  async untilClosed(milliseconds: number): Promise<void> {
    await sleep(milliseconds, undefined, { signal: this.closedSignal }).catch(() => {});
  }

  status(text: string): void {
    this.lastStatus = text;
    this.log(text);
    this.emit('status', text);
  }

  log(line: string): void {
    this.opts.log?.(`[ssh ${this.label}] ${this.redact(line)}`);
  }

  redact(text: string): string {
    let redacted = text;
    for (const secret of this.secrets) {
      if (secret) redacted = redacted.replaceAll(secret, '<redacted>');
    }
    return redacted;
  }

  withUserPaths(text: string): string {
    return this.configCopy.withUserPaths(text);
  }

  /** None once ssh has ended: from then on anybody may take its port, also while its end is awaited. */
  get #tunnel(): Transport | undefined {
    return this.#attempt?.sshExited ? undefined : this.#transport;
  }

  /** The server, while it can be reached. */
  get #server(): TunnelledServer | undefined {
    if (this.#state !== 'ready' || !this.#tunnel || !this.#session) return undefined;
    return new TunnelledServer(this.#tunnel, this.#session.discovery);
  }

  async #attemptWithForwardRetry(): Promise<SshSession> {
    const attempt = new SshAttempt(this, { exitOnForwardFailure: true });
    this.#attempt = attempt;
    try {
      return await attempt.run();
    } catch (error) {
      if (this.finished || !attempt.canDoWithoutForwards) throw error;
    }
    this.log('A port forward failed; trying again without ExitOnForwardFailure.');
    this.stderr.clear();
    await attempt.stop();
    this.throwIfCancelled();
    this.#attempt = new SshAttempt(this, { exitOnForwardFailure: false });
    return this.#attempt.run();
  }

  async #passDeadline(signal: AbortSignal): Promise<never> {
    for (;;) {
      const left = this.#deadline - Date.now();
      if (left <= 0) {
        throw new RemoteError('CONNECTION_FAILED', `Timed out connecting to ${this.label}.`);
      }
      await sleep(left, undefined, { signal });
    }
  }

  async #waitHealthy(server: TunnelledServer): Promise<void> {
    const end = performance.now() + HEALTH_TIMEOUT_MS;
    let miss = '';
    while (performance.now() < end && !this.finished) {
      try {
        const status = await server.health(HEALTH_REQUEST_TIMEOUT_MS);
        if (status === 200) return;
        miss = `HTTP ${status}`;
      } catch (error) {
        miss = errorMessage(error);
      }
      // ssh tells of a refused forward only here.
      if (/administratively prohibited/i.test(this.stderr.tail)) {
        throw new RemoteError(
          'FORWARDING_PROHIBITED',
          'The SSH server does not allow port forwarding (AllowTcpForwarding).',
        );
      }
      await this.untilClosed(HEALTH_PAUSE_MS);
    }
    this.throwIfCancelled();
    const why = sanitizeRemoteText(miss, 200);
    throw new RemoteError(
      'LS_START_FAILED',
      `The Quorvane server on ${this.label} did not respond through the SSH tunnel (${why}).`,
    );
  }

  async #askRemoteLs<T>(
    method: string,
    what: string,
    read: (body: unknown) => T | undefined,
    maxBytes?: number,
  ): Promise<T | undefined> {
    const problem = `Can't tell whether the Quorvane server has ${what}`;
    try {
      const options = { timeoutMs: ACTIVITY_TIMEOUT_MS, maxBytes };
      const { status, body } = await this.callRemoteLs(method, {}, options);
      const value = status === 200 ? read(body) : undefined;
      if (value === undefined) this.log(`${problem} (HTTP ${status}).`);
      return value;
    } catch (error) {
      this.log(`${problem}: ${errorMessage(error)}`);
      return undefined;
    }
  }

  async #mint(server: TunnelledServer): Promise<{ token: string } | { refusal: string }> {
    if (!server.hasHttpPort) return { refusal: 'it has no HTTP port' };
    try {
      return await server.mintUiToken();
    } catch (error) {
      await this.untilClosed(MINT_DROP_GRACE_MS);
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
    // Ends ssh, which matters most when the application is quitting.
    const stopped = this.#attempt?.stop();
    this.#closing.abort();
    await Promise.all([stopped, this.#closeTransport(), this.configCopy.removeConfigCopy()]);
  }

  async #dispose(): Promise<void> {
    await this.#teardown();
    await this.#signIns.settled;
    if (this.#state !== 'failed') this.#state = 'closed';
    this.removeAllListeners();
  }
}
