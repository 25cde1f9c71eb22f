import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { request } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { ensureCertificate } from './certificate.ts';
import {
  COMMAND_PATH,
  SCRIPT_ENV,
  type ServerCommand,
  type ServerEvent,
  type ServerScript,
} from './script.ts';

export const STANDIN_SERVER_PATH = join(import.meta.dirname, 'quorvane-ls');

type EventOf<Name extends ServerEvent['event']> = Extract<ServerEvent, { event: Name }>;

/** A test's hold on the stand-in server that its application starts: script, commands, journal. */
export class ScriptedServer {
  readonly dir = mkdtempSync(join(tmpdir(), 'hub-ls-'));
  readonly #certificate = join(this.dir, 'cert.pem');
  readonly #journal = join(this.dir, 'journal');
  /** Belongs into the application's environment, from which the server inherits it. */
  readonly env: Record<string, string>;

  constructor(script: ServerScript = {}) {
    ensureCertificate(this.#certificate);
    writeFileSync(this.#journal, '');
    this.env = {
      PARLUNE_LANGUAGE_SERVER_BIN: STANDIN_SERVER_PATH,
      VMR_LS_PINNED_CERT_PATH: this.#certificate,
      [SCRIPT_ENV]: JSON.stringify({ journal: this.#journal, ...script }),
    };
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

  /** Resolves once the server that started last has taken the command. */
  command(command: ServerCommand): Promise<void> {
    const port = this.eventsOf('port').at(-1)?.port;
    const ca = readFileSync(this.#certificate);
    return new Promise((resolve, reject) => {
      request({ host: '127.0.0.1', port, ca, path: COMMAND_PATH, method: 'POST', agent: false })
        .on('response', (response) => response.resume().on('end', resolve))
        .on('error', reject)
        .end(JSON.stringify(command));
    });
  }

  [Symbol.dispose](): void {
    rmSync(this.dir, { recursive: true, force: true });
  }
}
