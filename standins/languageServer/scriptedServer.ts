import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { request } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { standinEnvironment } from './environment.ts';
import {
  COMMAND_PATH,
  SCRIPT_ENV,
  type ServerCommand,
  type ServerEvent,
  type ServerScript,
} from './script.ts';

/** Resolves once the server on that port has taken the command. */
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

/** A test's hold on the stand-in server that its application starts: script, commands, journal. */
export class ScriptedServer {
  readonly dir = mkdtempSync(join(tmpdir(), 'hub-ls-'));
  readonly #journal = join(this.dir, 'journal');
  /** Belongs into the application's environment, from which the server inherits it. */
  readonly env: Record<string, string>;

  constructor(script: ServerScript = {}) {
    writeFileSync(this.#journal, '');
    this.env = {
      ...standinEnvironment(),
      [SCRIPT_ENV]: JSON.stringify({ journal: this.#journal, ...script }),
    };
  }

  /** Starts the server itself, for tests that need no application around it. */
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

  /** Waits for the nth event of that name; the test's own time limit ends a wait in vain. */
  async next<Name extends ServerEvent['event']>(name: Name, nth = 1): Promise<EventOf<Name>> {
    for (;;) {
      const event = this.eventsOf(name)[nth - 1];
      if (event) return event;
      await pause(10);
    }
  }

  /** Tells the server that started last. */
  command(command: ServerCommand): Promise<void> {
    return commandServer(this.eventsOf('port').at(-1)?.port ?? 0, command);
  }

  [Symbol.dispose](): void {
    rmSync(this.dir, { recursive: true, force: true, maxRetries: 5 });
  }
}
