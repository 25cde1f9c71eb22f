import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { accessSync, constants, existsSync, mkdirSync, statSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { keepText, keptText } from '../keptTexts.ts';
import { startupMark } from '../startup.ts';
import { type Commands, Connection } from './devtools.ts';

type Version = Commands['Browser.getVersion']['returnType'];

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'];

/** Electron restricts no cookies of third parties; Chromium does until told otherwise. */
const PREFERENCES = { profile: { cookie_controls_mode: 0, block_third_party_cookies: false } };

/** Whoever asks to capture a tab gets the one with this title, without a question. */
export const CAPTURED_TITLE = `captured-${randomUUID()}`;

/** Of several switches that hold a list only the last counts, so the application's are joined in. */
const LISTS: Record<string, string[]> = {
  'disable-features': [
    'BackForwardCache',
    'RenderDocument',
    'WebUIOmniboxPopup',
    'WebUIOmniboxAimPopup',
    'WebRtcHideLocalIpsWithMdns',
    'HttpsUpgrades',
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
  'disable-quic': '',
  'disable-background-timer-throttling': '',
  'disable-renderer-backgrounding': '',
  'disable-backgrounding-occluded-windows': '',
  'disable-popup-blocking': '',
  'disable-print-preview': '',
  'disable-infobars': '',
  'auto-select-tab-capture-source-by-title': CAPTURED_TITLE,
  // A browser tries a page that failed again by itself, Electron never does.
  'disable-auto-reload': '',
  // Else a click is lost that comes before a new document has been painted.
  'allow-pre-commit-input': '',
  'password-store': 'basic',
  'blink-settings':
    'primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4',
};

/** Switches of the application that only Electron understands. */
const NOT_CHROMIUM = new Set(['user-data-dir', 'ozone-platform', 'headless', 'no-sandbox']);

/** How long the browser may take to save its data at the end. */
const ENDING_MS = 8_000;

export interface ChromiumOptions {
  userData: string;
  screen: { width: number; height: number };
  /** Where all traffic of the default session goes. */
  proxyPort: number;
  switches: ReadonlyMap<string, string>;
}

export function findChromium(env = process.env): string | undefined {
  if (env.HUB_CHROMIUM) return env.HUB_CHROMIUM;
  for (const folder of (env.PATH ?? '').split(delimiter)) {
    for (const name of NAMES) {
      const path = join(folder, name);
      try {
        accessSync(path, constants.X_OK);
        return path;
      } catch {
        // Not here.
      }
    }
  }
  return undefined;
}

export function chromiumArguments(options: ChromiumOptions, root = process.getuid?.() === 0) {
  const { userData, screen, proxyPort } = options;
  const switches = new Map(Object.entries(SWITCHES));
  switches.set('user-data-dir', join(userData, 'Chromium'));
  switches.set('screen-info', `{${screen.width}x${screen.height}}`);
  switches.set('proxy-server', `socks5://127.0.0.1:${proxyPort}`);
  switches.set('proxy-bypass-list', '<-loopback>');
  // Chromium refuses to start for root otherwise. The application never sees this switch.
  if (root) switches.set('no-sandbox', '');
  for (const [name, value] of options.switches) {
    if (!NOT_CHROMIUM.has(name) && !(name in LISTS)) switches.set(name, value);
  }
  for (const [name, own] of Object.entries(LISTS)) {
    const asked = options.switches.get(name)?.split(',') ?? [];
    switches.set(name, [...own, ...asked].filter(Boolean).join(','));
  }
  return [...switches].map(([name, value]) => (value ? `--${name}=${value}` : `--${name}`));
}

/** In any other locale the browser can't read the names of folders that hold more than ASCII. */
function withUnicode(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const locale = env.LC_ALL || env.LC_CTYPE || env.LANG || '';
  return /utf-?8/i.test(locale) ? env : { ...env, LC_ALL: 'C.UTF-8' };
}

export class Chromium {
  readonly path: string;
  readonly connection: Connection;
  readonly process: ChildProcess;
  /** Resolves when the browser has ended, whoever wanted it. */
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
      // A key press in the terminal ends a whole group, and this must outlive the application's quit.
      detached: true,
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    });
    this.process.on('error', () => {});
    this.ended = new Promise((resolve) => this.process.once('exit', () => resolve()));
    const [, , , input, output] = this.process.stdio;
    this.connection = new Connection(input as Writable, output as Readable);
  }

  /**
   * What the browser says of itself. An earlier run may have heard it already, so that nobody has to
   * wait for the start.
   */
  async about(): Promise<Version> {
    const { mtimeMs, size } = statSync(this.path);
    const key = `${this.path} ${mtimeMs} ${size}`;
    const asked = this.connection.browser.send('Browser.getVersion').then((version) => {
      startupMark('engine');
      keepText(key, JSON.stringify(version));
      return version;
    });
    const kept = keptText(key);
    if (!kept) return asked;
    // A browser that doesn't start ends the run elsewhere.
    asked.catch(() => {});
    return JSON.parse(kept);
  }

  /** Ends the browser, which saves the default session's data first. */
  async close(): Promise<void> {
    if (this.process.exitCode !== null || this.process.signalCode !== null) return;
    const limit = setTimeout(() => this.process.kill('SIGKILL'), ENDING_MS);
    this.connection.browser.post('Browser.close');
    await this.ended;
    clearTimeout(limit);
  }
}
