import { type ChildProcessWithoutNullStreams, execFile, spawn } from 'node:child_process';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { afterAwake } from '../util/afterAwake.ts';
import { endWithApplication, whySpawnFailed } from '../util/childProcesses.ts';
import { atMostIn } from '../util/rateLimits.ts';
import type { ApplicationFacts } from './applicationFacts.ts';
import { getActiveLsPort, setActiveLanguageServerAuth } from './endpoint.ts';
import { LoginShellEnvReads } from './loginShellEnvReads.ts';
import { lsEnvironment } from './lsEnvironment.ts';
import { type LsStartOptions, lsCommand, writeLsInput } from './lsLaunch.ts';
import { extractAuthUrl, extractOpenUrl, extractPort, followOutput } from './lsOutput.ts';
import { redactSensitiveArgsForLog } from './redaction.ts';

/** Exit code with which the server asks for an immediate restart. */
const LS_RESTART_EXIT_CODE = 42;
/** Restarts after crashes that follow each other within `RESTART_WINDOW_MS`. */
const MAX_RESTARTS = 3;
/**
 * Web pages that the server's output can open, and sign-in addresses that it can bring into the application's log. The
 * server may print texts that come from websites.
 */
const MAX_ADDRESSES_PER_MINUTE = 10;
const RULE = '='.repeat(60);

const LS_TIMES = {
  LS_STARTUP_TIMEOUT_MS: 60_000,
  /** Crashes further apart than this don't count together. */
  RESTART_WINDOW_MS: 60_000,
  RESTART_COOLDOWN_MS: 2000,
  STOP_GRACE_MS: 5000,
  TREE_KILL_TIMEOUT_MS: 5000,
};

export interface LsExitInfo {
  code: number | null;
  signal: NodeJS.Signals | null;
  /** Resolves a moment after the exit, once the output has ended. Undefined without a trace. */
  crashStackTrace: Promise<string | undefined>;
}

export interface LanguageServerHandle {
  port: number;
  process: ChildProcessWithoutNullStreams;
  /** Resolves at the exit of that process; never rejects. */
  exitPromise: Promise<LsExitInfo>;
}

interface LanguageServerHostOptions {
  app: ApplicationFacts;
  lsBinary: string;
  /** Shows a web address in the system's browser. */
  openUrl: (url: string) => void;
  platform?: NodeJS.Platform;
  now?: () => number;
  times?: Partial<typeof LS_TIMES>;
}

/** Starts, watches, restarts and stops the language server's process. */
export class LanguageServerHost {
  readonly #app: ApplicationFacts;
  readonly #lsBinary: string;
  readonly #openUrl: (url: string) => void;
  readonly #platform: NodeJS.Platform;
  readonly #now: () => number;
  readonly #times: typeof LS_TIMES;
  /** Read anew for each start of the server, so that it sees edits of the shell's start-up files. */
  readonly #shellEnv = new LoginShellEnvReads({ keep: false });

  /** The running process of the latest start. */
  #lsProcess?: ChildProcessWithoutNullStreams;
  /** Whether the end of its input stops the server. In WSL a signal would reach only `wsl.exe`. */
  #lsStdinIsLiveness = false;
  /** Aborted by a stop, after which the server isn't restarted. */
  #run = new AbortController();
  #restartCount = 0;
  readonly #mayLogSignIn = atMostIn(60_000, MAX_ADDRESSES_PER_MINUTE);
  readonly #mayOpenUrl = atMostIn(60_000, MAX_ADDRESSES_PER_MINUTE);
  #lastRestartTime = 0;
  #killLsPromise?: Promise<void>;

  constructor(options: LanguageServerHostOptions) {
    this.#app = options.app;
    this.#lsBinary = options.lsBinary;
    this.#openUrl = options.openUrl;
    this.#platform = options.platform ?? process.platform;
    this.#now = options.now ?? performance.now.bind(performance);
    this.#times = { ...LS_TIMES, ...options.times };
  }

  /** Begins to read the login shell's environment, for which the next start of the server would otherwise wait. */
  prefetchShellEnv(): void {
    this.#shellEnv.prefetch();
  }

  getLsProcess(): ChildProcessWithoutNullStreams | undefined {
    return this.#lsProcess;
  }

  /** 0 while no server runs. */
  getLsPort(): number {
    return getActiveLsPort();
  }

  /** Starts the server, and restarts it whenever it ends. Rejects if the first start fails, without a restart. */
  async startAndMonitorLanguageServer(
    port: number,
    csrf: string,
    options: LsStartOptions,
  ): Promise<LanguageServerHandle> {
    this.#run = new AbortController();
    const { signal: stopped } = this.#run;
    const start = () => this.startLanguageServer(port, csrf, options);
    const handle = await start();
    options.onPortChanged?.(handle.port);
    void this.#monitor(handle, start, options, stopped);
    return handle;
  }

  /** Starts the server once. Resolves when it has reported its port. */
  async startLanguageServer(
    port: number,
    csrf: string,
    options: LsStartOptions,
  ): Promise<LanguageServerHandle> {
    const { signal: stopped } = this.#run;
    const shellEnv = await this.#shellEnv.take();
    stopped.throwIfAborted();
    setActiveLanguageServerAuth({ csrfToken: csrf });
    const { command, args } = lsCommand(this.#app, this.#lsBinary, port, options);
    const env = lsEnvironment({
      app: this.#app,
      shellEnv,
      csrfToken: csrf,
      isWsl: Boolean(options.wsl),
      platform: this.#platform,
    });
    console.log(`Spawning: ${command} ${redactSensitiveArgsForLog(args).join(' ')}`);
    // In a process group of its own: Ctrl+C in a terminal would end the server before the application.
    const detached = this.#platform !== 'win32';
    const child = spawn(command, args, { env, detached, windowsHide: true });
    if (child.pid === undefined) throw await whySpawnFailed(child);
    endWithApplication(child);
    this.#lsProcess = child;
    this.#lsStdinIsLiveness = Boolean(options.wsl);
    writeLsInput(child.stdin, options);

    const { promise: reported, resolve, reject } = Promise.withResolvers<number>();
    let isStarting = true;
    const crashStackTrace = followOutput(child, this.#app.lsLogPath, (line) => {
      const reportedPort = isStarting ? extractPort(line) : undefined;
      if (reportedPort !== undefined) resolve(reportedPort);
      this.#followLine(line);
    });
    const forget = () => {
      if (this.#lsProcess === child) this.#lsProcess = undefined;
    };
    child.on('error', reject);
    const exitPromise = new Promise<LsExitInfo>((exited) => {
      child.once('exit', (code, signal) => {
        forget();
        exited({ code, signal, crashStackTrace });
      });
    });
    // Only after the end of the output, since its last lines may hold the port.
    void crashStackTrace.then(() => {
      const { exitCode, signalCode } = child;
      reject(
        new Error(`Language server exited unexpectedly (code=${exitCode}, signal=${signalCode})`),
      );
    });
    const { LS_STARTUP_TIMEOUT_MS } = this.#times;
    const cancelTimeout = afterAwake(LS_STARTUP_TIMEOUT_MS, () => {
      const seconds = LS_STARTUP_TIMEOUT_MS / 1000;
      reject(new Error(`Timeout: language server did not report its port within ${seconds}s`));
    });
    try {
      const handle = { port: await reported, process: child, exitPromise };
      // The server may report its port while it is being stopped.
      stopped.throwIfAborted();
      setActiveLanguageServerAuth({ port: handle.port, csrfToken: csrf });
      return handle;
    } finally {
      isStarting = false;
      cancelTimeout();
    }
  }

  /** Stops the server without a restart. Resolves when it has ended. Concurrent calls share one stop. */
  killLanguageServer(): Promise<void> {
    this.#run.abort(new Error('Language server startup aborted during shutdown'));
    this.#killLsPromise ??= this.#stop().finally(() => {
      this.#lsProcess = undefined;
      this.#killLsPromise = undefined;
      setActiveLanguageServerAuth({ port: 0, csrfToken: '' });
    });
    return this.#killLsPromise;
  }

  /** Logs the sign-in address in a line of the server's output, and opens the page that the line asks for. */
  #followLine(line: string): void {
    const authUrl = extractAuthUrl(line);
    if (authUrl && this.#mayLogSignIn()) {
      const steps = [
        '  Please visit the following URL to authorize.',
        '  After authorizing, paste the authorization code below.',
        `  ${authUrl}`,
      ];
      console.log(['', RULE, ...steps, RULE, ''].join('\n'));
    }
    const openUrl = extractOpenUrl(line);
    if (openUrl && this.#mayOpenUrl()) {
      // The rest of the address can hold an authorisation code.
      const { origin } = new URL(openUrl);
      console.log(`Opening URL requested by the language server: ${origin}`);
      this.#openUrl(openUrl);
    }
  }

  /** Restarts the server at each exit, until it is stopped or has crashed too often. */
  async #monitor(
    first: LanguageServerHandle,
    start: () => Promise<LanguageServerHandle>,
    { onPortChanged, onExited }: LsStartOptions,
    stopped: AbortSignal,
  ): Promise<void> {
    for (let handle = first; ; ) {
      const exit = await handle.exitPromise;
      if (!stopped.aborted) setActiveLanguageServerAuth({ port: 0 });
      onExited?.();
      if (stopped.aborted) return;
      if (exit.code === LS_RESTART_EXIT_CODE) {
        console.log('Language server exited for restart (code 42). Restarting…');
      } else {
        await reportCrash(exit);
        // The server may have been stopped meanwhile, and started anew.
        if (stopped.aborted || !this.#mayRestart()) return;
        await pause(this.#times.RESTART_COOLDOWN_MS, undefined, { ref: false });
      }
      if (stopped.aborted) return;
      try {
        handle = await start();
      } catch (error) {
        if (stopped.aborted) return;
        console.error(`Failed to restart language server: ${(error as Error).message}`);
        setActiveLanguageServerAuth({ port: 0, csrfToken: '' });
        return;
      }
      onPortChanged?.(handle.port);
    }
  }

  /** Counts a crash, and returns whether another restart is allowed. */
  #mayRestart(): boolean {
    const now = this.#now();
    if (now - this.#lastRestartTime > this.#times.RESTART_WINDOW_MS) this.#restartCount = 0;
    this.#lastRestartTime = now;
    if (this.#restartCount === MAX_RESTARTS) {
      console.error(`Language server crashed ${MAX_RESTARTS} times in a row. Giving up.`);
      setActiveLanguageServerAuth({ port: 0, csrfToken: '' });
      return false;
    }
    this.#restartCount++;
    const seconds = this.#times.RESTART_COOLDOWN_MS / 1000;
    console.log(`Attempting restart ${this.#restartCount}/${MAX_RESTARTS} in ${seconds}s...`);
    return true;
  }

  async #stop(): Promise<void> {
    const child = this.#lsProcess;
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    console.log('Shutting down language server…');
    const exited = new Promise<true>((resolve) => child.once('exit', () => resolve(true)));
    if (this.#lsStdinIsLiveness && child.stdin.writable) child.stdin.end();
    else await this.#terminate(child);
    const { STOP_GRACE_MS } = this.#times;
    if (await Promise.race([exited, pause(STOP_GRACE_MS, false, { ref: false })])) return;
    console.warn(
      `Language server (PID ${child.pid}) did not exit gracefully within ${STOP_GRACE_MS / 1000}s. Sending SIGKILL.`,
    );
    child.kill('SIGKILL');
  }

  async #terminate(child: ChildProcessWithoutNullStreams): Promise<void> {
    if (this.#platform === 'win32' && child.pid !== undefined) {
      try {
        // Ends the whole process tree. Without their parent, the children couldn't be found any more.
        await promisify(execFile)('taskkill', ['/pid', String(child.pid), '/T', '/F'], {
          windowsHide: true,
          timeout: this.#times.TREE_KILL_TIMEOUT_MS,
        });
        return;
      } catch {
        // Then only the server itself is ended below.
      }
    }
    child.kill('SIGTERM');
  }
}

async function reportCrash({ code, signal, crashStackTrace }: LsExitInfo): Promise<void> {
  const cause = signal ? `killed by signal ${signal}` : `exited with code ${code}`;
  const lines = ['', `Language server crashed: ${cause}`];
  const trace = await crashStackTrace;
  if (trace) lines.push('--- Crash Stack Trace ---', trace, '--- End Crash Stack trace ---');
  console.error(lines.join('\n'));
}
