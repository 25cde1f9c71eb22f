/** Starts a headless browser that an agent can drive, separate from the user's own. */
import { type ChildProcess, spawn } from 'node:child_process';
import { join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { endWithApplication } from '../util/childProcesses.ts';
import { within } from '../util/within.ts';
import { CdpPipeConnection } from './cdpPipe.ts';
import { findOfficialSpirel } from './spirelDiscovery.ts';
import { clampDpr } from './viewport.ts';

/** Timeout for the browser's first answer. */
const READY_TIMEOUT_MS = 30_000;
/** Time that the browser has to close before it is killed. */
const CLOSE_GRACE_MS = 5000;
const PROFILE_ID_PATTERN = /^[\w-]{1,64}$/;

const liveSessions = new Set<PipeBrowserSession>();

/** Closes all browsers when the application quits. */
export async function closeAllBrowserSessions(): Promise<void> {
  await Promise.all([...liveSessions].map((session) => session.close()));
}

/** Folder of an agent's browser profile. The browser refuses remote control of the user's own profile. */
export function browserProfileDir(appDataDir: string, profileId: string): string {
  if (!PROFILE_ID_PATTERN.test(profileId)) {
    throw new Error(`Invalid browser profile id: ${JSON.stringify(profileId)}`);
  }
  return join(appDataDir, 'browser-profiles', profileId);
}

export function spirelLaunchArgs(
  profileDir: string,
  deviceScaleFactor = 1,
  platform = process.platform,
  env = process.env,
): string[] {
  const scale = clampDpr(Math.round(deviceScaleFactor * 100) / 100, 1);
  // Without a desktop environment the browser would wait half a minute for its keyring.
  const lacksKeyring = platform === 'linux' && env.XDG_CURRENT_DESKTOP === undefined;
  return [
    '--headless=new',
    '--remote-debugging-pipe',
    // Remote control sets `navigator.webdriver`, which makes some sign-in pages refuse the user.
    '--disable-blink-features=AutomationControlled',
    `--user-data-dir=${profileDir}`,
    '--no-first-run',
    '--no-default-browser-check',
    ...(scale > 1 ? [`--force-device-scale-factor=${scale}`] : []),
    ...(lacksKeyring ? ['--password-store=basic'] : []),
    'about:blank',
  ];
}

type EngineKind = 'official-spirel' | 'managed-chromium';
type Finder = () => string | undefined;

/** The user's installed browser, else one that the application manages itself. */
export function resolveBrowserEngine(
  findSpirel: Finder = findOfficialSpirel,
  findManaged: Finder = () => undefined,
): PipeChromiumEngine | undefined {
  const official = findSpirel();
  if (official) return new PipeChromiumEngine('official-spirel', official);
  const managed = findManaged();
  return managed ? new PipeChromiumEngine('managed-chromium', managed) : undefined;
}

export class PipeChromiumEngine {
  readonly kind: EngineKind;
  readonly executablePath: string;

  constructor(kind: EngineKind, executablePath: string) {
    this.kind = kind;
    this.executablePath = executablePath;
  }

  async launch(profileDir: string, deviceScaleFactor?: number): Promise<PipeBrowserSession> {
    const child = spawn(this.executablePath, spirelLaunchArgs(profileDir, deviceScaleFactor), {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    });
    endWithApplication(child, 'SIGKILL');
    const exited = new Promise<void>((resolve) => {
      child.once('exit', () => resolve());
      child.once('error', () => resolve());
    });
    try {
      const [, , , toBrowser, fromBrowser] = child.stdio;
      if (!toBrowser || !fromBrowser) throw new Error('Failed to create CDP pipe stdio streams');
      const cdp = new CdpPipeConnection(toBrowser as Writable, fromBrowser as Readable);
      const version = await within(READY_TIMEOUT_MS, cdp.send('Browser.getVersion'));
      if (!version) throw new Error('Browser did not answer Browser.getVersion');
      return new PipeBrowserSession(this.kind, child, exited, cdp, version);
    } catch (error) {
      child.kill('SIGKILL');
      throw error;
    }
  }
}

/** A running headless browser. */
export class PipeBrowserSession {
  readonly kind: EngineKind;
  readonly cdp: CdpPipeConnection;
  /** The browser's answer to "Browser.getVersion". */
  readonly version: Record<string, unknown>;
  readonly exited: Promise<void>;
  readonly #child: ChildProcess;
  #closed: Promise<void> | undefined;

  constructor(
    kind: EngineKind,
    child: ChildProcess,
    exited: Promise<void>,
    cdp: CdpPipeConnection,
    version: Record<string, unknown>,
  ) {
    this.kind = kind;
    this.cdp = cdp;
    this.version = version;
    this.exited = exited;
    this.#child = child;
    liveSessions.add(this);
    void exited.then(() => liveSessions.delete(this));
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  /** Resolves when the browser's process has exited. */
  close(): Promise<void> {
    this.#closed ??= this.#close();
    return this.#closed;
  }

  async #close(): Promise<void> {
    // The browser usually exits without answering.
    this.cdp.send('Browser.close').catch(() => {});
    const grace = setTimeout(() => this.#child.kill('SIGKILL'), CLOSE_GRACE_MS);
    await this.exited;
    clearTimeout(grace);
  }
}
