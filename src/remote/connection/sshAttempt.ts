import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { signalGroup, whySpawnFailed } from '../../util/childProcesses.ts';
import { atMostIn } from '../../util/rateLimits.ts';
import { type AskpassOptions, AskpassRelay } from '../askpass/relay.ts';
import { buildBootstrapScript } from '../bootstrap/bootstrapScript.ts';
import {
  type BootstrapEvent,
  type DiscoveryRecord,
  discoveryFileNameFor,
  newMarker,
  parseBootstrapLine,
  type ServerFeature,
} from '../bootstrap/protocol.ts';
import type { ArtifactsLookup } from '../bootstrap/serverArtifacts.ts';
import type { Displace } from '../displace.ts';
import { errorMessage, type OtherHost, RemoteError } from '../errors/remoteError.ts';
import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';
import { REMOTE_LS_WORKSPACE_ID } from '../remoteServer.ts';
import { buildControlSshArgs, resolveSshBinary } from '../ssh/sshArgs.ts';
import {
  classifySshFailure,
  otherForwardFailed,
  socksListenFailed,
  windowsShellLine,
} from '../ssh/sshFailures.ts';
import { isRunning, signalChild, stopChild, trackChild } from './children.ts';
import { checkConfig } from './configCheck.ts';
import { ConfigCopy } from './configCopy.ts';
import type { ConnectionLog } from './connectionLog.ts';
import { describeExit, describeStatus } from './hostTexts.ts';
import { reserveLoopbackPort } from './loopbackPort.ts';
import { PausableTimeout } from './pausableTimeout.ts';
import { readLines } from './readLines.ts';
import { buildRemoteLsArgs } from './remoteLsArgs.ts';
import { SshStderr } from './sshStderr.ts';
import { type Fetch, UploadStopped, uploadServer } from './upload.ts';

/** Timeout for ssh's login, proxies and the host's start-up files, which ssh's own timeout doesn't cover. */
const FIRST_LINE_TIMEOUT_MS = 60_000;
/** Characters in one line of what the host's script prints. */
const MAX_LINE_CHARS = 2 ** 16;
/** Events that the host's script may report in a minute. */
const MAX_REPORTS_A_MINUTE = 200;
/** How long the output of an ssh that has exited is still read: a proxy's process may hold it open. */
const CLOSE_GRACE_MS = 2000;

/** What ssh is run with, and what its script does on the host. */
export interface SshRunOptions {
  configFile?: string;
  server: ArtifactsLookup;
  /** Only attaches to a running server, as automatic reconnects do. */
  attachOnly?: boolean;
  displace?: Displace;
  /** Answers ssh's prompts. Without it ssh runs in batch mode. */
  askpass?: AskpassOptions;
  userDataDir: string;
  /** Name of the server's data folder on the host. */
  appDataDirName: string;
  env?: NodeJS.ProcessEnv;
  /** Downloads the server's program for hosts that can't. */
  fetch: Fetch;
  sshBin?: string;
  overrides?: { firstLineTimeoutMs?: number };
}

interface SshAttemptOptions extends SshRunOptions {
  /** Normalised by `parseSshDestination`. */
  destination: string;
  label: string;
  log: ConnectionLog;
  /** False for a second attempt, after a port forward of the user's configuration has failed. */
  exitOnForwardFailure: boolean;
}

interface SshAttemptEvents {
  /** A text that tells the user how far the connect has come. */
  status: [text: string];
  /** True when ssh prompts the user, false when it has its answer. */
  prompt: [open: boolean];
  /** The host can't download the server's program, so an upload from this computer begins. */
  upload: [];
  /** An address that the host's server wants opened in a browser. */
  openUrl: [url: string];
  /** ssh has exited, so any program on this computer can take its SOCKS port. Its output may still be read. */
  exit: [];
}

/** The host's language server, and ssh's port through which it is reached. */
export interface ReachedServer {
  socksPort: number;
  discovery: DiscoveryRecord;
  features: ServerFeature[];
}

/** One run of ssh, with the bootstrap script that finds, installs or starts the host's server. */
export class SshAttempt extends EventEmitter<SshAttemptEvents> {
  readonly stderr: SshStderr;
  readonly #options: SshAttemptOptions;
  readonly #marker = newMarker();
  readonly #configCopy: ConfigCopy;
  readonly #stopping = new AbortController();
  readonly #reached = Promise.withResolvers<ReachedServer>();
  readonly #lost = Promise.withResolvers<RemoteError>();
  readonly #mayReport = atMostIn(60_000, MAX_REPORTS_A_MINUTE);
  #socksPort = 0;
  #child?: ChildProcessWithoutNullStreams;
  #relay?: Promise<AskpassRelay>;
  #stopReading = () => {};
  #firstLine?: PausableTimeout;
  #isOver = false;
  #isReady = false;
  #isUploading = false;
  #features: ServerFeature[] = [];
  #otherHost?: OtherHost;

  constructor(options: SshAttemptOptions) {
    super();
    this.#options = options;
    this.#configCopy = new ConfigCopy(options);
    this.stderr = new SshStderr(options.log, (text) => this.#configCopy.withUserPaths(text));
  }

  /** Whether ssh has exited, even if another process still holds its output open. */
  get sshExited(): boolean {
    return !this.#child || !isRunning(this.#child);
  }

  /** Whether ssh failed only because of a port forward in the user's configuration. */
  get canDoWithoutForwards(): boolean {
    if (!this.#options.exitOnForwardFailure || this.stderr.sessionStarted) return false;
    return otherForwardFailed(this.stderr.tail, this.#socksPort);
  }

  /** Why the server got lost after it had been reached. ssh itself may still run. */
  get lost(): Promise<RemoteError> {
    return this.#lost.promise;
  }

  async run(): Promise<ReachedServer> {
    const { label, server, env, sshBin, log } = this.#options;
    this.emit('status', `Connecting to ${label}…`);
    if (server.resolutionError) log.write(server.resolutionError);
    // If another program takes the port first, ssh exits.
    await using reservation = await reserveLoopbackPort();
    this.#socksPort = reservation.address().port;
    const script = this.#buildScript();
    const ssh = sshBin ?? resolveSshBinary(env);
    const { signal } = this.#stopping;
    try {
      // `stop` only ends what has begun, so no step may begin after it.
      signal.throwIfAborted();
      const args = await this.#prepareArgs(ssh);
      signal.throwIfAborted();
      const relay = await this.#startRelay();
      signal.throwIfAborted();
      log.write(`$ ${ssh} ${args.join(' ')}`);
      const child = await this.#spawn(ssh, args, relay);
      // ssh's input stays open for an upload.
      child.stdin.write(script);
      return await this.#reached.promise;
    } finally {
      this.#firstLine?.clear();
      // Once connected, ssh prompts for nothing more.
      void this.#disposeRelay();
    }
  }

  /** Signals ssh before any wait, as the application may be quitting. */
  async stop(): Promise<void> {
    const stopped = this.#child && stopChild(this.#child);
    this.#stopping.abort();
    this.#stopReading();
    await Promise.all([stopped, this.#disposeRelay(), this.#configCopy.removeConfigCopy()]);
  }

  #buildScript(): string {
    const { server, appDataDirName: appDataDir, attachOnly, displace, log } = this.#options;
    const { version, x64, arm64, remotePath } = server.artifacts;
    const csrfToken = randomUUID();
    log.hide(csrfToken);
    return buildBootstrapScript({
      marker: this.#marker,
      version,
      appDataDir,
      discoveryFileName: discoveryFileNameFor(REMOTE_LS_WORKSPACE_ID),
      artifacts: { x64, arm64 },
      lsArgs: buildRemoteLsArgs({ version, csrfToken, appDataDir }),
      serverPath: remotePath,
      attachOnly,
      displace,
    });
  }

  async #prepareArgs(ssh: string): Promise<string[]> {
    const { destination, exitOnForwardFailure, askpass, env, log } = this.#options;
    const { signal } = this.#stopping;
    const configFile = await this.#configCopy.configFileArg(signal);
    signal.throwIfAborted();
    const args = (connectTimeout: boolean, overrides?: string[]) =>
      buildControlSshArgs({
        destination,
        socksPort: this.#socksPort,
        exitOnForwardFailure,
        batchMode: !askpass,
        connectTimeout,
        configFile,
        overrides,
      });
    const { proxied, overrides } = await checkConfig(ssh, args(true), {
      env,
      signal,
      log: (line) => log.write(line),
      withUserPaths: (text) => this.#configCopy.withUserPaths(text),
    });
    // ssh's ConnectTimeout would include the login at a proxy, and so the user's time to answer its prompts.
    return args(!(askpass && proxied), overrides);
  }

  #startRelay(): Promise<AskpassRelay> | undefined {
    const { askpass, userDataDir } = this.#options;
    // Assigned before the relay has started, so that `stop` finds it.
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
    const { env = process.env } = this.#options;
    // In its own process group, ssh is killed together with its logins at jump hosts. And having no
    // terminal makes older versions of ssh use the relay.
    const detached = relay !== undefined;
    const options = { env: relay?.env(env) ?? env, detached, windowsHide: true };
    let child: ChildProcessWithoutNullStreams;
    try {
      child = spawn(ssh, args, options);
      if (child.pid === undefined) throw await whySpawnFailed(child);
    } catch (error) {
      throw spawnError(ssh, error as NodeJS.ErrnoException);
    }
    this.#child = child;
    trackChild(child, detached);
    // The ssh to a jump host may outlive this one, and still prompt.
    if (detached) child.once('exit', () => signalGroup(child, 'SIGTERM'));
    this.#watch(child);
    relay?.on('prompt', (open) => this.#onPrompt(open));
    relay?.on('cancel', (byUser) => this.#onCancel(byUser));
    return child;
  }

  #watch(child: ChildProcessWithoutNullStreams): void {
    const { label, attachOnly, overrides } = this.#options;
    const { firstLineTimeoutMs = FIRST_LINE_TIMEOUT_MS } = overrides ?? {};
    this.#firstLine = new PausableTimeout(() => {
      const waited = `${label} did not start the setup within ${firstLineTimeoutMs / 1000} s.`;
      const why =
        'ssh (e.g. a ProxyCommand or ProxyJump login) or a command in your shell startup files (e.g. ~/.bashrc) may be waiting for input.';
      // On a reconnect the host has worked before: the network is more likely at fault.
      this.#fail('CONNECTION_FAILED', `${waited} ${why}`, { retryable: attachOnly });
    }, firstLineTimeoutMs);
    // ssh has exited early, and its exit status will tell why.
    child.stdin.on('error', () => {});
    child.stderr.on('data', (data) => this.#onStderr(data));
    this.#stopReading = readLines(child.stdout, {
      maxLength: MAX_LINE_CHARS,
      onLine: (line) => this.#onLine(line),
      onTooLong: () =>
        this.#fail('UNKNOWN', `${label} sent a line longer than ${MAX_LINE_CHARS} characters.`),
    });
    let grace: NodeJS.Timeout | undefined;
    // Unlike `exit`, `close` comes after the last line of output has been read, which may name an error.
    child.once('close', (code, signal) => {
      clearTimeout(grace);
      this.#end(code, signal);
    });
    child.once('exit', (code, signal) => {
      this.emit('exit');
      grace = setTimeout(() => this.#end(code, signal), CLOSE_GRACE_MS).unref();
    });
  }

  #end(code: number | null, signal: NodeJS.Signals | null): void {
    if (!this.#child) return;
    this.#child = undefined;
    this.stderr.flush();
    this.#finish(this.#exitError(code, signal));
  }

  #exitError(code: number | null, signal: NodeJS.Signals | null): RemoteError {
    const { label, attachOnly, askpass } = this.#options;
    const { tail, sessionStarted } = this.stderr;
    if (sessionStarted) {
      // The script exits with 0 only when the server has gone.
      if (code === 0) return this.#serverGone();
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
      couldPrompt: askpass !== undefined,
      retryable: isNetwork && (failure.explained || attachOnly),
    });
  }

  /** Retryable, since another application may have started a new server in its place. */
  #serverGone(): RemoteError {
    const message = `The Quorvane server on ${this.#options.label} stopped.`;
    return new RemoteError('LS_STOPPED', message, { retryable: true });
  }

  /** Only the first error counts: later ones are consequences, such as ssh's exit. */
  #finish(error: RemoteError): void {
    this.#isOver = true;
    this.#reached.reject(error);
    this.#lost.resolve(error);
  }

  /** Reports an error and kills ssh, which would go on. */
  #fail(...reason: ConstructorParameters<typeof RemoteError>): void {
    this.#finish(new RemoteError(...reason));
    if (this.#child) signalChild(this.#child, 'SIGTERM');
  }

  #onPrompt(open: boolean): void {
    // The user's time to answer doesn't count against the timeout.
    if (open) this.#firstLine?.pause();
    else this.#firstLine?.resume();
    if (!this.#isOver) this.emit('prompt', open);
  }

  #onCancel(byUser: boolean): void {
    if (byUser) this.#fail('CANCELLED', 'Sign-in cancelled.', { userCancelled: true });
    else this.#fail('UNKNOWN', "Couldn't answer ssh's prompt.");
  }

  #onStderr(data: Buffer): void {
    const { stderr } = this;
    stderr.append(data);
    // Without ExitOnForwardFailure ssh goes on, though another program owns the port.
    if (this.#options.exitOnForwardFailure || stderr.sessionStarted) return;
    if (!socksListenFailed(stderr.tail, this.#socksPort)) return;
    this.#fail('UNKNOWN', `ssh could not listen on its SOCKS port ${this.#socksPort}.`);
  }

  #onLine(line: string): void {
    const event = this.#isOver ? null : parseBootstrapLine(line, this.#marker);
    // All other output comes from the host's start-up files.
    if (!event || !this.#mayReport()) return;
    if (!this.stderr.sessionStarted) {
      this.stderr.startSession();
      this.#firstLine?.clear();
    }
    this.#onEvent(event);
  }

  #onEvent(event: BootstrapEvent): void {
    switch (event.type) {
      case 'status':
        if (!this.#isReady) this.#showStatus(event.text);
        break;
      case 'needUpload':
        this.#onNeedUpload(event);
        break;
      case 'features':
        this.#features = event.features;
        break;
      case 'ready':
        if (!this.#isReady) this.#onReady(event.discovery);
        break;
      case 'openUrl':
        this.emit('openUrl', event.url);
        break;
      case 'serverGone':
        // Before that, ssh's exit tells the same. Afterwards ssh may not exit for long, as it waits for the
        // browser's open connections.
        if (this.#isReady) this.#finish(this.#serverGone());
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
    const { label, log } = this.#options;
    const text = describeStatus(word, label);
    if (text) this.emit('status', text);
    else log.write(`Not showing an unknown status: ${sanitizeRemoteText(word, 200)}`);
  }

  #onReady(discovery: DiscoveryRecord): void {
    this.#isReady = true;
    const { log } = this.#options;
    for (const secret of [discovery.csrfToken, discovery.credentialImportToken]) {
      if (secret) log.hide(secret);
    }
    const version = sanitizeRemoteText(discovery.lsVersion, 64);
    log.write(`Remote server ready (pid ${discovery.pid}, version ${version}).`);
    this.#reached.resolve({ socksPort: this.#socksPort, discovery, features: this.#features });
  }

  #onNeedUpload(event: NeedUpload): void {
    const { label, attachOnly } = this.#options;
    if (attachOnly || this.#isReady) {
      return this.#fail('UNKNOWN', `${label} asked for an upload it can't need.`);
    }
    if (this.#isUploading) return;
    this.#isUploading = true;
    this.emit('upload');
    void this.#upload(event);
  }

  async #upload({ arch, reason }: NeedUpload): Promise<void> {
    const { label, server, fetch, log } = this.#options;
    const { signal } = this.#stopping;
    const stdin = this.#child?.stdin;
    log.write(`${label} could not download the server: ${sanitizeRemoteText(reason, 200)}`);
    if (!stdin || stdin.destroyed) return log.write('No upload: the connection already ended');
    this.emit('status', `Uploading the Quorvane server to ${label}…`);
    try {
      await uploadServer(server.artifacts[arch].url, stdin, { fetch, signal });
    } catch (error) {
      const why = errorMessage(error);
      if (error instanceof UploadStopped || signal.aborted) {
        return log.write(`Upload stopped: ${why}`);
      }
      const problem = `Neither ${label} nor this computer could download the Quorvane server`;
      this.#fail('INSTALL_FAILED', `${problem}: ${why}`);
    }
  }

  #onError({ code, message }: ErrorReport): void {
    const { attachOnly, server, log } = this.#options;
    const words = sanitizeRemoteText(message);
    log.write(`Remote error ${code}: ${words}`);
    // The host had no address to download from, so the reason for that explains more.
    if (code === 'INSTALL_FAILED' && server.resolutionError) {
      return this.#finish(new RemoteError(code, server.resolutionError));
    }
    const otherHost = code === 'SHARED_HOME_UNSUPPORTED' ? this.#otherHost : undefined;
    this.#finish(
      new RemoteError(code, words, {
        reportedByRemote: true,
        otherHost,
        // In a pool, the next connection may reach the machine that runs the server.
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
