import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { baseLsArgs } from '../src/languageServer/lsArgs.ts';
import {
  type BootstrapParams,
  buildBootstrapScript,
} from '../src/remote/bootstrap/bootstrapScript.ts';
import {
  type BootstrapEvent,
  discoveryFileNameFor,
  newMarker,
  parseBootstrapLine,
} from '../src/remote/bootstrap/protocol.ts';
import { REMOTE_LS_WORKSPACE_ID } from '../src/remote/remoteServer.ts';
import { remoteServerProgram } from '../standins/remoteServer/program.ts';
import type { RemoteHome } from './remoteHome.ts';
import { until } from './until.ts';

export const TOKEN = 'the-token-of-this-connect';
const VERSION = '2.0';
/** Timeout for an event of the script, which may wait for several things in turn. */
const WAIT_MS = 60_000;
const APP_DATA_DIR = 'quorvane';
const DISCOVERY_FILE = discoveryFileNameFor(REMOTE_LS_WORKSPACE_ID);
/** Path of the discovery file in the home directory. */
export const DISCOVERY_PATH = `.ostrel/${APP_DATA_DIR}/daemon/${DISCOVERY_FILE}`;

export interface BootstrapRunOptions {
  params?: Partial<BootstrapParams>;
  /** The command line of the shell that runs the script. */
  shell?: string[];
  env?: Record<string, string>;
  /** Values that replace settings in the script's header, for example to shorten its timeouts. */
  settings?: Record<string, string | number>;
}

type EventOf<Type extends BootstrapEvent['type']> = Extract<BootstrapEvent, { type: Type }>;

/** Runs the bootstrap script of one connect as an SSH server does. */
export class BootstrapRun {
  readonly events: BootstrapEvent[] = [];
  readonly child: ChildProcessWithoutNullStreams;
  readonly ended: Promise<number | null>;
  #hasEnded = false;

  constructor(home: RemoteHome, options: BootstrapRunOptions = {}) {
    const { shell: [command = 'sh', ...args] = ['sh', '-s'], env, settings } = options;
    const marker = newMarker();
    this.child = spawn(command, args, { env: { PATH: process.env.PATH, ...home.env, ...env } });
    this.child.stderr.resume();
    this.child.stdin.on('error', () => {}).write(scriptOf(marker, options.params, settings));
    createInterface({ input: this.child.stdout }).on('line', (line) => {
      const event = parseBootstrapLine(line, marker);
      if (event) this.events.push(event);
    });
    this.ended = new Promise((resolve) => this.child.on('close', (code) => resolve(code)));
    void this.ended.then(() => {
      this.#hasEnded = true;
    });
  }

  /** Waits for the first event of a type. Rejects if the script ends without it. */
  next<Type extends BootstrapEvent['type']>(type: Type): Promise<EventOf<Type>> {
    const find = () => {
      const event = this.events.find((each): each is EventOf<Type> => each.type === type);
      if (!event && this.#hasEnded) throw new Error(`no ${type} in ${JSON.stringify(this.events)}`);
      return event;
    };
    return until(`${type} from the script`, find, { limitMs: WAIT_MS });
  }

  get statuses(): string[] {
    return this.events.flatMap((each) => (each.type === 'status' ? [each.text] : []));
  }
}

function scriptOf(
  marker: string,
  params: Partial<BootstrapParams> = {},
  settings: Record<string, string | number> = {},
): string {
  const csrfToken = TOKEN;
  const version = params.version ?? VERSION;
  const base = { ideVersion: version, httpsServerPort: 0, csrfToken, appDataDir: APP_DATA_DIR };
  let script = buildBootstrapScript({
    marker,
    version,
    appDataDir: APP_DATA_DIR,
    discoveryFileName: DISCOVERY_FILE,
    serverPath: remoteServerProgram(),
    lsArgs: [...baseLsArgs(base), '--persistent_mode', '--workspace_id', REMOTE_LS_WORKSPACE_ID],
    ...params,
  });
  for (const [name, value] of Object.entries(settings)) {
    const replaced = script.replace(
      new RegExp(`^  vmr_${name}=.*$`, 'm'),
      `  vmr_${name}=${value}`,
    );
    if (replaced === script) throw new Error(`The script has no other vmr_${name}`);
    script = replaced;
  }
  return script;
}
