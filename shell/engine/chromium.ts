import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { accessSync, constants, existsSync, mkdirSync, statSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { startupMark } from '../startup.ts';
import { cachedText, cacheText } from '../textCache.ts';
import { type Commands, Connection } from './devtools.ts';

type Version = Commands['Browser.getVersion']['returnType'];

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

const PREFERENCES = {
  // Allows third-party cookies, as Electron does. Chromium blocks them by default.
  profile: { cookie_controls_mode: 0, block_third_party_cookies: false },
  // Chromium would download the dictionary of its language.
  spellcheck: { dictionary: '' },
};

/** Chromium lets pages capture the tab with this title without asking the user. */
export const CAPTURED_TITLE = `captured-${randomUUID()}`;

/** An address for services of Chromium itself that no switch ends. They would call its maker's servers. */
const NOBODY = 'http://127.0.0.1:9/';

/**
 * Switches that hold a list. Chromium reads only the last of several equal switches, so the application's values are
 * added here.
 */
const LIST_SWITCHES: Record<string, string[]> = {
  'disable-features': [
    'BackForwardCache',
    'RenderDocument',
    'WebUIOmniboxPopup',
    'WebUIOmniboxAimPopup',
    'WebRtcHideLocalIpsWithMdns',
    'HttpsUpgrades',
    'AutofillServerCommunication',
    'NetworkTimeServiceQuerying',
    'OptimizationGuideModelDownloading',
    'OptimizationHints',
  ],
  'enable-features': ['WebMCP', 'WebBluetooth'],
  'disable-blink-features': ['AutomationControlled'],
};

const SWITCHES: Record<string, string> = {
  headless: '',
  'remote-debugging-pipe': '',
  'disable-gpu': '',
  'no-first-run': '',
  'no-startup-window': '',
  'disable-background-networking': '',
  'disable-component-update': '',
  'disable-sync': '',
  'component-updater': `url-source=${NOBODY}`,
  'gaia-url': NOBODY,
  'disable-quic': '',
  'disable-background-timer-throttling': '',
  'disable-renderer-backgrounding': '',
  'disable-backgrounding-occluded-windows': '',
  'disable-popup-blocking': '',
  'disable-print-preview': '',
  'disable-infobars': '',
  'auto-select-tab-capture-source-by-title': CAPTURED_TITLE,
  // Chromium reloads a failed page by itself, Electron never does.
  'disable-auto-reload': '',
  // Without this a click is lost if it comes before a new document has been painted.
  'allow-pre-commit-input': '',
  'password-store': 'basic',
  'blink-settings':
    'primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4',
};

/** Switches of the application that Chromium doesn't get. */
const ELECTRON_SWITCHES = new Set(['user-data-dir', 'ozone-platform', 'headless', 'no-sandbox']);

/** Time that Chromium has to save its data when it is closed. */
const ENDING_MS = 8_000;

export interface ChromiumOptions {
  userData: string;
  screen: { width: number; height: number };
  /** Port of the SOCKS server for the traffic of the default session. */
  proxyPort: number;
  switches: ReadonlyMap<string, string>;
}

export function findChromium(): string | undefined {
  const { HUB_CHROMIUM, PATH } = process.env;
  if (HUB_CHROMIUM) return HUB_CHROMIUM;
  for (const folder of (PATH ?? '').split(delimiter)) {
    for (const name of NAMES) {
      const path = join(folder, name);
      try {
        accessSync(path, constants.X_OK);
        return path;
      } catch {
        // This folder has no such program.
      }
    }
  }
  return undefined;
}

function chromiumArguments(options: ChromiumOptions): string[] {
  const { userData, screen, proxyPort } = options;
  const switches = new Map(Object.entries(SWITCHES));
  switches.set('user-data-dir', join(userData, 'Chromium'));
  switches.set('screen-info', `{${screen.width}x${screen.height}}`);
  switches.set('proxy-server', `socks5://127.0.0.1:${proxyPort}`);
  switches.set('proxy-bypass-list', '<-loopback>');
  // Chromium refuses to start for root without it. The application never sees this switch.
  if (process.getuid?.() === 0) switches.set('no-sandbox', '');
  for (const [name, value] of options.switches) {
    if (!ELECTRON_SWITCHES.has(name) && !(name in LIST_SWITCHES)) switches.set(name, value);
  }
  for (const [name, own] of Object.entries(LIST_SWITCHES)) {
    const asked = options.switches.get(name)?.split(',') ?? [];
    switches.set(name, [...own, ...asked].filter(Boolean).join(','));
  }
  return [...switches].map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`));
}

/** Gives Chromium a UTF-8 locale. In any other it can't read folder names with non-ASCII characters. */
function withUnicode(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const locale = env.LC_ALL || env.LC_CTYPE || env.LANG || '';
  return /utf-?8/i.test(locale) ? env : { ...env, LC_ALL: 'C.UTF-8' };
}

export class Chromium {
  readonly path: string;
  readonly connection: Connection;
  readonly process: ChildProcess;
  /** Resolves when Chromium has ended, also by a crash. */
  readonly ended: Promise<void>;

  constructor(options: ChromiumOptions) {
    const path = findChromium();
    if (!path) throw new Error('No Chromium was found. Install it, or name it in HUB_CHROMIUM.');
    this.path = path;
    const profile = join(options.userData, 'Chromium', 'Default');
    if (!existsSync(profile)) {
      mkdirSync(profile, { recursive: true });
      writeFileSync(join(profile, 'Preferences'), JSON.stringify(PREFERENCES));
    }
    this.process = spawn(path, chromiumArguments(options), {
      env: withUnicode(process.env),
      // Ctrl+C in a terminal ends a whole process group, and Chromium must outlive the application's quit.
      detached: true,
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    });
    this.process.on('error', () => {});
    this.ended = new Promise((resolve) => this.process.once('exit', () => resolve()));
    const [, , , input, output] = this.process.stdio;
    this.connection = new Connection(input as Writable, output as Readable);
  }

  /** Chromium's version and user agent. They are cached between runs, so that a start needn't wait for Chromium. */
  async about(): Promise<Version> {
    const { mtimeMs, size } = statSync(this.path);
    const key = `${this.path} ${mtimeMs} ${size}`;
    const asked = this.connection.browser.send('Browser.getVersion').then((version) => {
      startupMark('engine');
      cacheText(key, JSON.stringify(version));
      return version;
    });
    const kept = cachedText(key);
    if (!kept) return asked;
    // `ended` tells the run of a Chromium that doesn't start.
    asked.catch(() => {});
    return JSON.parse(kept);
  }

  /** Closes Chromium, which saves the default session's data first. */
  async close(): Promise<void> {
    if (this.process.exitCode !== null || this.process.signalCode !== null) return;
    const limit = setTimeout(() => this.process.kill('SIGKILL'), ENDING_MS);
    this.connection.browser.post('Browser.close');
    await this.ended;
    clearTimeout(limit);
  }
}
