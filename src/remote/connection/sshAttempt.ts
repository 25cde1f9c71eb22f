import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { whyNotStarted } from '../../util/childProcesses.ts';
import { AskpassRelay } from '../askpass/relay.ts';
import { buildBootstrapScript } from '../bootstrap/bootstrapScript.ts';
import {
  type BootstrapEvent,
  type DiscoveryRecord,
  discoveryFileNameFor,
  newMarker,
  parseBootstrapLine,
} from '../bootstrap/protocol.ts';
import { errorMessage, type OtherHost, RemoteError, toRemoteError } from '../errors/remoteError.ts';
import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';
import { REMOTE_LS_WORKSPACE_ID, REMOTE_UPLOAD_TIMEOUT_SEC } from '../remoteServer.ts';
import { buildControlSshArgs, resolveSshBinary } from '../ssh/sshArgs.ts';
import {
  classifySshFailure,
  otherForwardFailed,
  socksListenFailed,
  windowsShellLine,
} from '../ssh/sshFailures.ts';
import { isRunning, signalChild, stopChild, trackChild } from './children.ts';
import { checkConfig } from './configCheck.ts';
import { describeExit, describeStatus } from './hostTexts.ts';
import { getFreeLoopbackPort } from './loopbackPort.ts';
import { PausableTimeout } from './pausableTimeout.ts';
import { readLines } from './readLines.ts';
import { buildRemoteLsArgs } from './remoteLsArgs.ts';
import type { SshConnection, SshSession } from './sshConnection.ts';
import { UploadStopped, uploadServer } from './upload.ts';

/** For the login, proxies and start-up files, which ssh's own limit doesn't cover. */
const FIRST_LINE_TIMEOUT_MS = 60_000;
const MAX_LINE_CHARS = 2 ** 16;
/** A proxy's process may hold the output of an ssh that has ended. */
const CLOSE_GRACE_MS = 2000;

interface AttemptOptions {
  /** Off after a port forward of the user's own configuration failed. */
  exitOnForwardFailure: boolean;
}

/** One run of ssh, with the script that brings up the host's server. */
export class SshAttempt {
  readonly #connection: SshConnection;
  readonly #exitOnForwardFailure: boolean;
  readonly #marker = newMarker();
  readonly #session = Promise.withResolvers<SshSession>();
  #socksPort = 0;
  #child?: ChildProcessWithoutNullStreams;
  #relay?: Promise<AskpassRelay>;
  #stopReading = () => {};
  #firstLine?: PausableTimeout;
  /** The first one wins over whatever the end of ssh may look like. */
  #fatal?: RemoteError;
  #settled = false;
  #readySeen = false;
  #uploading = false;
  #otherHost?: OtherHost;

  constructor(connection: SshConnection, { exitOnForwardFailure }: AttemptOptions) {
    this.#connection = connection;
    this.#exitOnForwardFailure = exitOnForwardFailure;
  }

  /** Whether ssh is gone, even while its end still waits for others that hold its output. */
  get sshExited(): boolean {
    return !this.#child || !isRunning(this.#child);
  }

  /** Whether only a port forward of the user's own configuration stood in the way. */
  get canDoWithoutForwards(): boolean {
    const { stderr } = this.#connection;
    if (!this.#exitOnForwardFailure || stderr.sessionStarted || this.#fatal) return false;
    return otherForwardFailed(stderr.tail, this.#socksPort);
  }

  async run(): Promise<SshSession> {
    const connection = this.#connection;
    const { label, opts } = connection;
    connection.status(`Connecting to ${label}…`);
    if (opts.server.resolutionError) connection.log(opts.server.resolutionError);
    // Should another program take it first, ssh ends.
    this.#socksPort = await getFreeLoopbackPort();
    const script = this.#buildScript();
    const ssh = opts.sshBin ?? resolveSshBinary(opts.env);
    try {
      // No step begins after a teardown, which ends only those that it finds.
      connection.throwIfCancelled();
      const args = await this.#prepareArgs(ssh);
      connection.throwIfCancelled();
      const relay = await this.#startRelay();
      connection.throwIfCancelled();
      connection.log(`$ ${ssh} ${args.join(' ')}`);
      const child = await this.#spawn(ssh, args, relay);
      // The input stays open for an upload, which is all that may follow.
      child.stdin.write(script);
      return await this.#session.promise;
    } finally {
      this.#firstLine?.clear();
      // From now on ssh has nothing to ask.
      void this.#disposeRelay();
    }
  }

  /** Ends ssh first: when the application quits, that is what must happen. */
  async stop(): Promise<void> {
    const stopped = this.#child && stopChild(this.#child);
    this.#stopReading();
    await Promise.all([stopped, this.#disposeRelay()]);
  }

  #buildScript(): string {
    const { opts, secrets } = this.#connection;
    const { version, x64, arm64, remotePath } = opts.server.artifacts;
    const appDataDir = opts.appDataDirName;
    const csrfToken = randomUUID();
    secrets.add(csrfToken);
    return buildBootstrapScript({
      marker: this.#marker,
      version,
      appDataDir,
      discoveryFileName: discoveryFileNameFor(REMOTE_LS_WORKSPACE_ID),
      artifacts: { x64, arm64 },
      lsArgs: buildRemoteLsArgs({ version, csrfToken, appDataDir }),
      serverPath: remotePath,
      attachOnly: opts.attachOnly,
      displace: opts.displace,
    });
  }

  async #prepareArgs(ssh: string): Promise<string[]> {
    const connection = this.#connection;
    const { destination, opts } = connection;
    const configFile = await connection.configCopy.configFileArg(() =>
      connection.throwIfCancelled(),
    );
    connection.throwIfCancelled();
    const args = (connectTimeout: boolean, overrides?: string[]) =>
      buildControlSshArgs({
        destination,
        socksPort: this.#socksPort,
        exitOnForwardFailure: this.#exitOnForwardFailure,
        batchMode: !opts.askpass,
        connectTimeout,
        configFile,
        overrides,
      });
    const { proxied, overrides } = await checkConfig(ssh, args(true), {
      env: opts.env,
      signal: connection.closedSignal,
      log: (line) => connection.log(line),
      withUserPaths: (text) => connection.withUserPaths(text),
    });
    // ssh would count the login at a proxy, and so the user's time to answer.
    return args(!(opts.askpass && proxied), overrides);
  }

  #startRelay(): Promise<AskpassRelay> | undefined {
    const { askpass, userDataDir } = this.#connection.opts;
    // Kept before it has started, so that a teardown finds it.
    if (askpass) this.#relay = AskpassRelay.start(askpass, userDataDir);
    return this.#relay;
  }

  async #disposeRelay(): Promise<void> {
    const relay = await this.#relay?.catch(() => undefined);
    await relay?.dispose();
  }

  async #spawn(
    ssh: string,
    args: string[],
    relay?: AskpassRelay,
  ): Promise<ChildProcessWithoutNullStreams> {
    const { env = process.env } = this.#connection.opts;
    // In a group of its own a cancel also ends the logins at jump hosts, and without a terminal
    // older versions of ssh ask through the relay, too.
    const detached = relay !== undefined;
    const child = spawn(ssh, args, { env: relay?.env(env) ?? env, detached, windowsHide: true });
    if (child.pid === undefined) throw spawnError(ssh, await whyNotStarted(child));
    this.#child = child;
    trackChild(child, detached);
    this.#watch(child);
    relay?.on('prompt', (open) => this.#onPrompt(open));
    relay?.on('cancel', (byUser) => this.#onCancel(byUser));
    return child;
  }

  #watch(child: ChildProcessWithoutNullStreams): void {
    const { label, opts } = this.#connection;
    const { firstLineTimeoutMs = FIRST_LINE_TIMEOUT_MS } = opts.overrides ?? {};
    this.#firstLine = new PausableTimeout(() => {
      const waited = `${label} did not start the setup within ${firstLineTimeoutMs / 1000} s.`;
      const why =
        'ssh (e.g. a ProxyCommand or ProxyJump login) or a command in your shell startup files (e.g. ~/.bashrc) may be waiting for input.';
      // On a reconnect the host has worked before: the network is more likely at fault.
      const retryable = opts.attachOnly;
      this.#fail(new RemoteError('CONNECTION_FAILED', `${waited} ${why}`, { retryable }));
    }, firstLineTimeoutMs);
    // It has ended early, and how it ended tells why.
    child.stdin.on('error', () => {});
    child.stderr.on('data', (data) => this.#onStderr(data));
    this.#stopReading = readLines(child.stdout, {
      maxLength: MAX_LINE_CHARS,
      onLine: (line) => this.#onLine(line),
      onTooLong: () => {
        const message = `${label} sent a line longer than ${MAX_LINE_CHARS} characters.`;
        this.#fail(new RemoteError('UNKNOWN', message));
      },
    });
    let grace: NodeJS.Timeout | undefined;
    // With the closing of its output, an error that the script reported last has been read.
    child.once('close', (code, signal) => {
      clearTimeout(grace);
      this.#end(code, signal);
    });
    child.once('exit', (code, signal) => {
      grace = setTimeout(() => this.#end(code, signal), CLOSE_GRACE_MS).unref();
    });
  }

  #end(code: number | null, signal: NodeJS.Signals | null): void {
    if (!this.#child) return;
    this.#child = undefined;
    const connection = this.#connection;
    connection.stderr.flush();
    const error = this.#fatal ?? this.#exitError(code, signal);
    if (this.#settled) connection.handleDisconnect(error);
    else this.#settle(error);
  }

  #exitError(code: number | null, signal: NodeJS.Signals | null): RemoteError {
    const connection = this.#connection;
    const { label, opts, stderr } = connection;
    const { tail } = stderr;
    if (stderr.sessionStarted) {
      // The script ends well only when the server is gone.
      if (code === 0) return connection.serverGoneError();
      const how = describeExit(code, signal, tail);
      return new RemoteError('CONNECTION_CLOSED', `The connection to ${label} was lost: ${how}`, {
        retryable: true,
      });
    }
    const failure = classifySshFailure(tail, code);
    const isNetwork = ['CONNECTION_FAILED', 'CONNECTION_CLOSED'].includes(failure.code);
    const isUnsupported = failure.code === 'UNSUPPORTED_HOST';
    const detail = (isUnsupported && windowsShellLine(tail)) || tail;
    return new RemoteError(failure.code, describeExit(code, signal, detail), {
      couldPrompt: opts.askpass !== undefined,
      retryable: isNetwork && (failure.explained || opts.attachOnly),
    });
  }

  #reject(error: RemoteError): void {
    this.#fatal ??= error;
    this.#settle(this.#fatal);
  }

  /** Does nothing once the session is up. */
  #settle(error: RemoteError): void {
    this.#settled = true;
    this.#session.reject(error);
  }

  /** Gives up on an ssh that would go on. */
  #fail(error: RemoteError): void {
    this.#reject(error);
    if (this.#child) signalChild(this.#child, 'SIGTERM');
  }

  #onPrompt(open: boolean): void {
    // The user's time to answer doesn't count.
    if (open) this.#firstLine?.pause();
    else this.#firstLine?.resume();
    if (this.#settled) return;
    const { lastStatus } = this.#connection;
    this.#connection.emit('status', open ? 'Waiting for your answer…' : lastStatus);
  }

  #onCancel(byUser: boolean): void {
    this.#fail(
      byUser
        ? new RemoteError('CANCELLED', 'Sign-in cancelled.', { userCancelled: true })
        : new RemoteError('UNKNOWN', "Couldn't answer ssh's prompt."),
    );
  }

  #onStderr(data: Buffer): void {
    const { stderr } = this.#connection;
    stderr.append(data);
    // ssh would go on, and another program could own the port.
    if (this.#exitOnForwardFailure || stderr.sessionStarted) return;
    if (!socksListenFailed(stderr.tail, this.#socksPort)) return;
    const message = `ssh could not listen on its SOCKS port ${this.#socksPort}.`;
    this.#fail(new RemoteError('UNKNOWN', message));
  }

  #onLine(line: string): void {
    const { finished, stderr } = this.#connection;
    const event = finished ? null : parseBootstrapLine(line, this.#marker);
    // The rest comes from the host's start-up files.
    if (!event) return;
    if (!stderr.sessionStarted) {
      stderr.startSession();
      this.#firstLine?.clear();
    }
    this.#onEvent(event);
  }

  #onEvent(event: BootstrapEvent): void {
    const connection = this.#connection;
    switch (event.type) {
      case 'status':
        if (!this.#settled) this.#showStatus(event.text);
        break;
      case 'needUpload':
        this.#onNeedUpload(event);
        break;
      case 'features':
        if (!this.#readySeen) connection.serverFeatures = event.features;
        break;
      case 'ready':
        if (!this.#readySeen) void this.#onReady(event.discovery);
        break;
      case 'openUrl':
        void connection.handleOpenUrl(event.url);
        break;
      case 'serverGone':
        // Before the session is up ssh's exit says the same. Afterwards ssh may wait for long: a
        // browser holds on to its connections.
        if (this.#settled) connection.handleDisconnect(connection.serverGoneError());
        break;
      case 'otherHost':
        this.#otherHost = event.otherHost;
        break;
      case 'error':
        this.#onError(event);
        break;
    }
  }

  #showStatus(word: string): void {
    const connection = this.#connection;
    const text = describeStatus(word, connection.label);
    if (text) connection.status(text);
    else connection.log(`Not showing an unknown status: ${sanitizeRemoteText(word, 200)}`);
  }

  #onNeedUpload(event: NeedUpload): void {
    const { label, opts } = this.#connection;
    if (opts.attachOnly || this.#readySeen) {
      const message = `${label} asked for an upload it can't need.`;
      return this.#fail(new RemoteError('UNKNOWN', message));
    }
    if (this.#settled || this.#uploading) return;
    this.#uploading = true;
    this.#connection.postponeDeadline(REMOTE_UPLOAD_TIMEOUT_SEC * 1000);
    void this.#upload(event);
  }

  async #upload({ arch, reason }: NeedUpload): Promise<void> {
    const connection = this.#connection;
    const { label, opts, closedSignal: signal } = connection;
    const stdin = this.#child?.stdin;
    const asked = sanitizeRemoteText(reason, 200);
    connection.log(`${label} could not download the server: ${asked}`);
    if (!stdin || stdin.destroyed) {
      return connection.log('No upload: the connection already ended');
    }
    connection.status(`Uploading the Quorvane server to ${label}…`);
    try {
      const { url } = opts.server.artifacts[arch];
      await uploadServer(url, stdin, { fetch: opts.fetch, signal });
    } catch (error) {
      const why = errorMessage(error);
      if (error instanceof UploadStopped || connection.finished) {
        return connection.log(`Upload stopped: ${why}`);
      }
      const message = `Neither ${label} nor this computer could download the Quorvane server: ${why}`;
      this.#fail(new RemoteError('INSTALL_FAILED', message));
    }
  }

  async #onReady(discovery: DiscoveryRecord): Promise<void> {
    this.#readySeen = true;
    const connection = this.#connection;
    connection.secrets.add(discovery.csrfToken);
    if (discovery.credentialImportToken) connection.secrets.add(discovery.credentialImportToken);
    try {
      const session = await connection.onReady(discovery, this.#socksPort);
      if (this.#settled || connection.finished) return;
      this.#settled = true;
      connection.becomeReady(session);
      this.#session.resolve(session);
    } catch (error) {
      this.#fail(toRemoteError(error));
    }
  }

  #onError({ code, message }: ErrorReport): void {
    const connection = this.#connection;
    const { attachOnly, server } = connection.opts;
    const words = sanitizeRemoteText(message);
    connection.log(`Remote error ${code}: ${words}`);
    // Without an address to download from, the reason for that explains more.
    if (code === 'INSTALL_FAILED' && server.resolutionError) {
      return this.#reject(new RemoteError(code, server.resolutionError));
    }
    const otherHost = code === 'SHARED_HOME_UNSUPPORTED' ? this.#otherHost : undefined;
    this.#reject(
      new RemoteError(code, words, {
        reportedByRemote: true,
        otherHost,
        // The next pick of a pool may be the machine that runs the server.
        retryable: attachOnly && otherHost?.state === 'live',
      }),
    );
  }
}

type NeedUpload = Extract<BootstrapEvent, { type: 'needUpload' }>;
type ErrorReport = Extract<BootstrapEvent, { type: 'error' }>;

function spawnError(ssh: string, error: NodeJS.ErrnoException): RemoteError {
  return new RemoteError(
    'UNKNOWN',
    error.code === 'ENOENT'
      ? `Could not run "${ssh}". Install OpenSSH or set VELMORA_SSH_BIN.`
      : `Could not run ssh: ${error.message}`,
  );
}
