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

/** Options of tests that run programs of SSH hosts. They run at the same time, since they mostly wait. */
export const ON_LINUX = {
  skip: process.platform !== 'linux' && 'SSH hosts run Linux',
  concurrency: 4,
};

/** A new home directory on an SSH host. Disposing of it kills all processes that were started with it. */
export class RemoteHome {
  readonly dir = mkdtempSync(join(tmpdir(), 'remote-home-'));
  readonly #journal = join(this.dir, 'journal');
  /** The environment of all logins on the host. */
  readonly env: Record<string, string>;

  constructor(script: ServerScript = {}) {
    this.env = { HOME: this.dir, ...this.scripted(script) };
  }

  /** The environment variable that controls the stand-in server. */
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

  /** Replaces a command of the host by a shell script. */
  command(name: string, body: string): void {
    this.write(`bin/${name}`, `#!/bin/sh\n${body}\n`, 0o755);
    this.env.PATH = `${this.path('bin')}:${process.env.PATH}`;
  }

  /** Removes all commands from the host's PATH but the indispensable ones and these. */
  bareTools(...paths: string[]): void {
    const needed = 'uname awk tr od tail mkdir rmdir rm mv chmod kill sleep'.split(' ');
    mkdirSync(this.path('tools'));
    for (const path of [...needed.map((name) => `/usr/bin/${name}`), ...paths]) {
      symlinkSync(path, this.path(`tools/${basename(path)}`));
    }
    this.env.PATH = this.path('tools');
  }

  /** Sets the user's login shell, and writes its start-up file. */
  loginShell(shell: string, file: string, startUp: string): void {
    this.command('getent', `echo "user:x:0:0::/:${shell}"`);
    this.write(file, `${startUp}\n`);
  }

  write(name: string, text: string | Buffer, mode?: number): void {
    mkdirSync(dirname(this.path(name)), { recursive: true });
    writeFileSync(this.path(name), text, { mode });
  }

  /** The events that the stand-in servers of this home have recorded. */
  events(): ServerEvent[] {
    const lines = this.read('journal').split('\n').slice(0, -1);
    return lines.map((line) => JSON.parse(line));
  }

  /** All processes on this machine whose HOME is this directory. */
  processes(): { pid: number; args: string[] }[] {
    const own = `HOME=${this.dir}`;
    return readdirSync('/proc')
      .map(Number)
      .filter((pid) => pid && pid !== process.pid && wordsOf(pid, 'environ').includes(own))
      .map((pid) => ({ pid, args: wordsOf(pid, 'cmdline') }));
  }

  [Symbol.dispose](): void {
    // During an exec a process has no environment in /proc, so the second look may find more.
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
    // The process has ended meanwhile.
  }
}
