import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { request } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { until } from '../../test/until.ts';
import { standinEnvironment } from './environment.ts';
import {
  COMMAND_PATH,
  SCRIPT_ENV,
  type ServerCommand,
  type ServerEvent,
  type ServerScript,
} from './script.ts';

/** Sends a command to the stand-in server on that port. Resolves once the server has accepted it. */
export function commandServer(port: number, command: ServerCommand): Promise<void> {
  return new Promise((resolve, reject) => {
    request({
      host: '127.0.0.1',
      port,
      path: COMMAND_PATH,
      method: 'POST',
      agent: false,
      rejectUnauthorized: false,
    })
      .on('response', (response) => response.resume().on('end', resolve))
      .on('error', reject)
      .end(JSON.stringify(command));
  });
}

type EventOf<Name extends ServerEvent['event']> = Extract<ServerEvent, { event: Name }>;

/** Controls the stand-in server that a test's application starts, by a script and commands, and reads its journal. */
export class ScriptedServer {
  readonly dir = mkdtempSync(join(tmpdir(), 'hub-ls-'));
  readonly #journal = join(this.dir, 'journal');
  /** Variables for the application's environment, which the server inherits. */
  readonly env: Record<string, string>;

  constructor(script: ServerScript = {}) {
    writeFileSync(this.#journal, '');
    this.env = {
      ...standinEnvironment(),
      [SCRIPT_ENV]: JSON.stringify({ journal: this.#journal, ...script }),
    };
  }

  /** Starts the server without an application. */
  start(env: Record<string, string>): ChildProcess {
    const binary = this.env.PARLUNE_LANGUAGE_SERVER_BIN ?? '';
    const args = ['--https_server_port', '0'];
    return spawn(binary, args, { env: { ...process.env, ...this.env, ...env }, stdio: 'ignore' });
  }

  events(): ServerEvent[] {
    const lines = readFileSync(this.#journal, 'utf8').split('\n').slice(0, -1);
    return lines.map((line) => JSON.parse(line));
  }

  eventsOf<Name extends ServerEvent['event']>(name: Name): EventOf<Name>[] {
    return this.events().filter((each): each is EventOf<Name> => each.event === name);
  }

  /** Waits for the nth event of that name. */
  next<Name extends ServerEvent['event']>(name: Name, nth = 1): Promise<EventOf<Name>> {
    return until(`the event "${name}"`, () => this.eventsOf(name)[nth - 1]);
  }

  /** Sends a command to the server that was started last. */
  command(command: ServerCommand): Promise<void> {
    return commandServer(this.eventsOf('port').at(-1)?.port ?? 0, command);
  }

  [Symbol.dispose](): void {
    rmSync(this.dir, { recursive: true, force: true, maxRetries: 5 });
  }
}
