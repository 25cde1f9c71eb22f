import { type ChildProcessWithoutNullStreams, execFile, spawn } from 'node:child_process';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { ApplicationFacts } from './applicationFacts.ts';
import { getActiveLsPort, setActiveLanguageServerAuth } from './endpoint.ts';
import { LoginShellEnvReads } from './loginShellEnvReads.ts';
import { baseLsArgs } from './lsArgs.ts';
import { lsEnvironment } from './lsEnvironment.ts';
import { extractAuthUrl, extractOpenUrl, extractPort, followOutput } from './lsOutput.ts';
import { redactSensitiveArgsForLog } from './redaction.ts';
import { wslExe, wslShellArgs } from './wsl/tool.ts';

/** Exit code by which the server asks to be started again at once. */
const LS_RESTART_EXIT_CODE = 42;
const MAX_RESTARTS = 3;
const RULE = '='.repeat(60);

export const LS_TIMES = {
  LS_STARTUP_TIMEOUT_MS: 60_000,
  /** A crash that comes later than this after the one before begins a new run of crashes. */
  RESTART_WINDOW_MS: 60_000,
  RESTART_COOLDOWN_MS: 2000,
  STOP_GRACE_MS: 5000,
  TREE_KILL_TIMEOUT_MS: 5000,
};

export interface LsStartOptions {
  headless: boolean;
  /** Runs the server inside this distribution; `binaryPath` may begin with `$HOME`. */
  wsl?: { distro: string; binaryPath: string };
  hostBridge?: { url: string; token: string };
  /** Told after every successful start, the first included. */
  onPortChanged?: (port: number) => void;
  /** Told of every exit of a server that had reported its port, whatever the reason. */
  onExited?: () => void;
}

export interface LsExitInfo {
  code: number | null;
  signal: NodeJS.Signals | null;
  crashStackTrace?: string;
}

export interface LanguageServerHandle {
  port: number;
  process: ChildProcessWithoutNullStreams;
  /** Resolves at the exit of that process; never rejects. */
  exitPromise: Promise<LsExitInfo>;
}

export interface LanguageServerHostOptions {
  app: ApplicationFacts;
  lsBinary: string;
  /** Shows a web address in the system's browser. */
  openUrl: (url: string) => void;
  platform?: NodeJS.Platform;
  now?: () => number;
  times?: Partial<typeof LS_TIMES>;
}

/** Runs the language server, starts it again when it ends, and stops it. */
export class LanguageServerHost {
  readonly #app: ApplicationFacts;
  readonly #lsBinary: string;
  readonly #openUrl: (url: string) => void;
  readonly #platform: NodeJS.Platform;
  readonly #now: () => number;
  readonly #times: typeof LS_TIMES;
  /** Keeps nothing, so that a restart sees the user's edits of the shell's start-up files. */
  readonly #shellEnv = new LoginShellEnvReads({ keep: false });

  /** The process of the latest start, while it runs. */
  #lsProcess?: ChildProcessWithoutNullStreams;
  /** In WSL a signal reaches only the tool's relay: the end of its input is what stops the server. */
  #lsStdinIsLiveness = false;
  #intentionalTermination = false;
  #restartCount = 0;
  #lastRestartTime = 0;
  #killLsPromise?: Promise<void>;

  constructor(options: LanguageServerHostOptions) {
    this.#app = options.app;
    this.#lsBinary = options.lsBinary;
    this.#openUrl = options.openUrl;
    this.#platform = options.platform ?? process.platform;
    this.#now = options.now ?? Date.now;
    this.#times = { ...LS_TIMES, ...options.times };
  }

  /** Begins to read the login shell's environment, which the next start waits for. */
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

  /**
   * Starts the server, and from then on starts it again whenever it ends. Rejects, watching
   * nothing, when the first start fails.
   */
  async startAndMonitorLanguageServer(
    port: number,
    csrf: string,
    options: LsStartOptions,
  ): Promise<LanguageServerHandle> {
    this.#intentionalTermination = false;
    const start = async () => {
      const handle = await this.startLanguageServer(port, csrf, options);
      options.onPortChanged?.(handle.port);
      return handle;
    };
    const handle = await start();
    void this.#monitor(handle, start, options);
    return handle;
  }

  /** One start: resolves when the server has reported its port. */
  async startLanguageServer(
    port: number,
    csrf: string,
    options: LsStartOptions,
  ): Promise<LanguageServerHandle> {
    const shellEnv = await this.#shellEnv.take();
    if (this.#intentionalTermination) {
      throw new Error('Language server startup aborted during shutdown');
    }
    setActiveLanguageServerAuth({ csrfToken: csrf });
    const { command, args } = this.#commandLine(port, options);
    const env = lsEnvironment({
      app: this.#app,
      shellEnv,
      csrfToken: csrf,
      isWsl: Boolean(options.wsl),
      platform: this.#platform,
    });
    console.log(`Spawning: ${command} ${redactSensitiveArgsForLog(args).join(' ')}`);
    const child = spawn(command, args, { env, windowsHide: true });
    this.#lsProcess = child;
    this.#lsStdinIsLiveness = Boolean(options.wsl);
    writeInput(child, options);

    const reported = Promise.withResolvers<number>();
    let isStarting = true;
    const endOutput = followOutput(child, this.#app.lsLogPath, (line) => {
      const reportedPort = isStarting ? extractPort(line) : undefined;
      if (reportedPort !== undefined) reported.resolve(reportedPort);
      this.#obey(line);
    });
    const { LS_STARTUP_TIMEOUT_MS } = this.#times;
    const timer = setTimeout(() => {
      const seconds = LS_STARTUP_TIMEOUT_MS / 1000;
      reported.reject(
        new Error(`Timeout: language server did not report its port within ${seconds}s`),
      );
    }, LS_STARTUP_TIMEOUT_MS);
    const forget = () => {
      if (this.#lsProcess === child) this.#lsProcess = undefined;
    };
    child.on('error', (error) => {
      reported.reject(error);
      if (child.pid !== undefined) return;
      // It never ran, so no exit will follow.
      forget();
      void endOutput();
    });
    const exitPromise = new Promise<LsExitInfo>((resolve) => {
      child.once('exit', async (code, signal) => {
        forget();
        const crashStackTrace = await endOutput();
        reported.reject(
          new Error(`Language server exited unexpectedly (code=${code}, signal=${signal})`),
        );
        resolve({ code, signal, crashStackTrace });
      });
    });
    try {
      const handle = { port: await reported.promise, process: child, exitPromise };
      setActiveLanguageServerAuth({ port: handle.port, csrfToken: csrf });
      return handle;
    } finally {
      isStarting = false;
      clearTimeout(timer);
    }
  }

  /** Stops the server for good; resolves when it has ended. Concurrent calls share one stop. */
  killLanguageServer(): Promise<void> {
    this.#intentionalTermination = true;
    this.#killLsPromise ??= this.#stop().finally(() => {
      this.#lsProcess = undefined;
      this.#killLsPromise = undefined;
      setActiveLanguageServerAuth({ port: 0, csrfToken: '' });
    });
    return this.#killLsPromise;
  }

  #commandLine(port: number, options: LsStartOptions): { command: string; args: string[] } {
    const { wsl, hostBridge, headless } = options;
    const args = baseLsArgs({
      ideVersion: this.#app.version,
      httpsServerPort: port,
      appDataDir: this.#app.appDataDirName,
    });
    args.push('--enable_sidecars');
    if (hostBridge) {
      args.push(`--host_bridge_url=${hostBridge.url}`, '--read_host_bridge_token_from_stdin');
    }
    if (headless) args.push('--headless');
    if (!wsl) return { command: this.#lsBinary, args };
    args.push('--exit_on_stdin_close');
    // With this variable the server prints the addresses it wants opened.
    const script = `export VELMORA_VSCODE_HOST=1; exec "${wsl.binaryPath}" "$@"`;
    return { command: wslExe(), args: wslShellArgs(wsl.distro, script, args) };
  }

  /** Does what a line of the server's output asks for. */
  #obey(line: string): void {
    const authUrl = extractAuthUrl(line);
    if (authUrl) {
      const steps = [
        '  Please visit the following URL to authorize.',
        '  After authorizing, paste the authorization code below.',
        `  ${authUrl}`,
      ];
      console.log(['', RULE, ...steps, RULE, ''].join('\n'));
    }
    const openUrl = extractOpenUrl(line);
    if (openUrl) {
      console.log(`Opening URL requested by the language server: ${openUrl}`);
      this.#openUrl(openUrl);
    }
  }

  /** Follows the server from one process to the next until it is stopped or given up. */
  async #monitor(
    first: LanguageServerHandle,
    start: () => Promise<LanguageServerHandle>,
    { onExited }: LsStartOptions,
  ): Promise<void> {
    for (let handle = first; ; ) {
      const exit = await handle.exitPromise;
      setActiveLanguageServerAuth({ port: 0 });
      onExited?.();
      if (this.#intentionalTermination) return;
      if (exit.code === LS_RESTART_EXIT_CODE) {
        console.log('Language server exited for restart (code 42). Restarting…');
      } else if (!(await this.#recover(exit))) {
        return;
      }
      if (this.#intentionalTermination) return;
      try {
        handle = await start();
      } catch (error) {
        if (!this.#intentionalTermination) {
          console.error(`Failed to restart language server: ${(error as Error).message}`);
        }
        setActiveLanguageServerAuth({ port: 0, csrfToken: '' });
        return;
      }
    }
  }

  /** Reports a crash and waits until the next start may begin; false when there are too many. */
  async #recover(exit: LsExitInfo): Promise<boolean> {
    reportCrash(exit);
    const now = this.#now();
    if (now - this.#lastRestartTime > this.#times.RESTART_WINDOW_MS) this.#restartCount = 0;
    this.#lastRestartTime = now;
    if (this.#restartCount === MAX_RESTARTS) {
      console.error(`Language server crashed ${MAX_RESTARTS} times in a row. Giving up.`);
      setActiveLanguageServerAuth({ port: 0, csrfToken: '' });
      return false;
    }
    this.#restartCount++;
    const { RESTART_COOLDOWN_MS } = this.#times;
    const seconds = RESTART_COOLDOWN_MS / 1000;
    console.log(`Attempting restart ${this.#restartCount}/${MAX_RESTARTS} in ${seconds}s...`);
    await pause(RESTART_COOLDOWN_MS, undefined, { ref: false });
    return true;
  }

  async #stop(): Promise<void> {
    const child = this.#lsProcess;
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    console.log('Shutting down language server…');
    const exited = new Promise<true>((resolve) => child.once('exit', () => resolve(true)));
    if (this.#lsStdinIsLiveness && !child.stdin.writableEnded) child.stdin.end();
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
        // The whole tree, while the links between parents and children are still intact.
        await promisify(execFile)('taskkill', ['/pid', String(child.pid), '/T', '/F'], {
          windowsHide: true,
          timeout: this.#times.TREE_KILL_TIMEOUT_MS,
        });
        return;
      } catch {
        // The server alone, then.
      }
    }
    child.kill('SIGTERM');
  }
}

/** Hands over the bridge's token, and leaves the input open only for those who go on using it. */
function writeInput(child: ChildProcessWithoutNullStreams, options: LsStartOptions): void {
  const { wsl, headless, hostBridge } = options;
  // A server that has ended before it read its input says so by its exit.
  child.stdin.on('error', () => {});
  if (hostBridge) child.stdin.write(wsl ? `${hostBridge.token}\n` : `${hostBridge.token}\n\n`);
  if (!wsl && !headless) child.stdin.end();
}

function reportCrash({ code, signal, crashStackTrace }: LsExitInfo): void {
  const cause = signal ? `killed by signal ${signal}` : `exited with code ${code}`;
  const trace = crashStackTrace
    ? ['--- Crash Stack Trace ---', crashStackTrace, '--- End Crash Stack trace ---']
    : [];
  console.error(['', `Language server crashed: ${cause}`, ...trace].join('\n'));
}
