import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import {
  SCRIPT_ENV,
  type ServerEvent,
  type ServerScript,
} from '../standins/languageServer/script.ts';

/** For tests that run what runs on hosts; several at once, since they mostly wait. */
export const ON_LINUX = {
  skip: process.platform !== 'linux' && 'SSH hosts run Linux',
  concurrency: 4,
};

/** A clean home directory on an SSH host. Whatever was started for it ends with it. */
export class RemoteHome {
  readonly dir = mkdtempSync(join(tmpdir(), 'remote-home-'));
  readonly #journal = join(this.dir, 'journal');
  /** What every login on the host finds in its environment. */
  readonly env: Record<string, string>;

  constructor(script: ServerScript = {}) {
    this.env = { HOME: this.dir, ...this.scripted(script) };
  }

  /** The variable that tells the stand-in server how to behave. */
  scripted(script: ServerScript): Record<string, string> {
    return { [SCRIPT_ENV]: JSON.stringify({ journal: this.#journal, ...script }) };
  }

  path(name: string): string {
    return join(this.dir, name);
  }

  read(name: string): string {
    try {
      return readFileSync(this.path(name), 'utf8');
    } catch {
      return '';
    }
  }

  /** Puts a command of that name before the host's own. */
  command(name: string, body: string): void {
    this.write(`bin/${name}`, `#!/bin/sh\n${body}\n`, 0o755);
    this.env.PATH = `${this.path('bin')}:${process.env.PATH}`;
  }

  /** Leaves the host nothing but the tools that it can't do without, and those named here. */
  bareTools(...paths: string[]): void {
    const needed = 'uname awk tr od tail mkdir rmdir rm mv chmod kill sleep'.split(' ');
    mkdirSync(this.path('tools'));
    for (const path of [...needed.map((name) => `/usr/bin/${name}`), ...paths]) {
      symlinkSync(path, this.path(`tools/${basename(path)}`));
    }
    this.env.PATH = this.path('tools');
  }

  /** The user's shell on the host, with what its start-up file of that name does. */
  loginShell(shell: string, file: string, startUp: string): void {
    this.command('getent', `echo "user:x:0:0::/:${shell}"`);
    this.write(file, `${startUp}\n`);
  }

  write(name: string, text: string | Buffer, mode?: number): void {
    mkdirSync(dirname(this.path(name)), { recursive: true });
    writeFileSync(this.path(name), text, { mode });
  }

  /** What happened to the servers of this home. */
  events(): ServerEvent[] {
    const lines = this.read('journal').split('\n').slice(0, -1);
    return lines.map((line) => JSON.parse(line));
  }

  /** The processes that have this home, wherever they were started. */
  processes(): { pid: number; args: string[] }[] {
    const own = `HOME=${this.dir}`;
    return readdirSync('/proc')
      .map(Number)
      .filter((pid) => pid && pid !== process.pid && wordsOf(pid, 'environ').includes(own))
      .map((pid) => ({ pid, args: wordsOf(pid, 'cmdline') }));
  }

  [Symbol.dispose](): void {
    // A process that is just becoming another program shows no environment: look twice.
    for (let looks = 0; looks < 2; looks++) {
      for (const { pid } of this.processes()) {
        kill(pid);
        looks = -1;
      }
    }
    rmSync(this.dir, { recursive: true, force: true, maxRetries: 5 });
  }
}

function wordsOf(pid: number, file: 'environ' | 'cmdline'): string[] {
  try {
    return readFileSync(`/proc/${pid}/${file}`, 'latin1').split('\0');
  } catch {
    return [];
  }
}

function kill(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // It has ended meanwhile.
  }
}
