import { spawn } from 'node:child_process';
import { realpathSync } from 'node:fs';
import type { Socket } from 'node:net';
import { userInfo } from 'node:os';
import { basename } from 'node:path';
import { afterAwake } from '../util/afterAwake.ts';
import { endWithApplication, signalGroup, whySpawnFailed } from '../util/childProcesses.ts';
import {
  LOGIN_SHELL_DROPPED_VARS,
  LOGIN_SHELL_INJECTED_ENV,
  LOGIN_SHELLS_READING_STDIN,
} from './loginShellPolicy.ts';

export type Environment = Record<string, string>;

const DELIMITER = '_VMR_SHELL_ENV_DELIMITER_';
/**
 * Prints the environment between two delimiters. `env` is called by its path, since the user may have an alias of that
 * name. Where `env` has no option `-0`, values are cut at their first line break.
 */
const COMMAND = `echo -n "${DELIMITER}"; /usr/bin/env -0 || /usr/bin/env; echo -n "${DELIMITER}"; exit`;
const MAX_OUTPUT_CHARS = 1_048_576;
/** Time for all shells together. A caller waits less, but a slow read can still serve the next caller. */
const LOAD_BUDGET_MS = 60_000;
/** Time that a shell has between SIGHUP and SIGKILL. */
const KILL_GRACE_MS = 1000;
const FALLBACK_SHELLS = ['/bin/zsh', '/bin/bash'];
const SKIPPED_VARS = new Set([
  ...Object.keys(LOGIN_SHELL_INJECTED_ENV),
  ...LOGIN_SHELL_DROPPED_VARS,
]);

/** Terminal escape sequences for titles and colours. An unfinished one ends with its line. */
const SEQUENCES = /\x1b\][^\x07\x1b\n]*(?:\x07|\x1b\\)?|\x1b\[[\d;?]*[\x20-\x2f]*[\x40-\x7e]/g;
const LEADING_SEQUENCES = new RegExp(`^(?:${SEQUENCES.source})+`);

/** The environment between the two delimiters. Undefined while the output isn't complete. */
export function parseShellEnvOutput(text: string): Environment | undefined {
  const opening = text.indexOf(DELIMITER);
  if (opening < 0) return undefined;
  const listing = text.slice(opening + DELIMITER.length);
  // With `env -0` each entry ends with a NUL, and values may hold line breaks.
  const isExact = listing.includes('\0');
  const noise = isExact ? LEADING_SEQUENCES : SEQUENCES;
  const entries = listing.split(isExact ? '\0' : '\n').map((entry) => entry.replace(noise, ''));
  // Variables such as `_` may contain the delimiter, but no entry begins with it.
  const end = entries.findIndex((entry, index) => index > 0 && entry.startsWith(DELIMITER));
  if (end < 0) return undefined;
  const variables = entries.slice(0, end).filter((entry) => entry.indexOf('=') > 0);
  if (!variables.length) return undefined;
  const environment: Environment = {};
  for (const variable of variables) {
    const name = variable.slice(0, variable.indexOf('='));
    if (!SKIPPED_VARS.has(name)) environment[name] = variable.slice(name.length + 1);
  }
  return environment;
}

/** Searches a shell's output, which arrives in chunks, for the environment. Takes linear time. */
export class ShellEnvSearch {
  #output = '';
  #recent = '';

  get length(): number {
    return this.#output.length;
  }

  push(chunk: string): Environment | undefined {
    this.#output += chunk;
    // Parses only when a delimiter has been completed, as each parse reads the whole output.
    this.#recent = this.#recent.slice(1 - DELIMITER.length) + chunk;
    return this.#recent.includes(DELIMITER) ? parseShellEnvOutput(this.#output) : undefined;
  }
}

/** Runs a login shell, and resolves with its environment as soon as it has been printed. */
export async function readLoginShellEnv(options: {
  shell: string;
  timeoutMs: number;
}): Promise<Environment> {
  const { shell, timeoutMs } = options;
  if (process.platform === 'win32') return {};
  const readsStdin = LOGIN_SHELLS_READING_STDIN.includes(basename(shell));
  const child = spawn(shell, readsStdin ? ['-l'] : ['-ilc', COMMAND], {
    // In a session of its own the shell has no terminal to take over, and one signal reaches all that it starts.
    detached: true,
    stdio: [readsStdin ? 'pipe' : 'ignore', 'pipe', 'ignore'],
    env: { ...process.env, ...LOGIN_SHELL_INJECTED_ENV },
  });
  if (child.pid === undefined) throw await whySpawnFailed(child);
  endWithApplication(child, 'SIGKILL', { group: true });
  const stdout = child.stdout as Socket;
  child.stdin?.on('error', () => {}).end(`${COMMAND}\n`);

  const { promise, resolve, reject } = Promise.withResolvers<Environment>();
  // Background jobs of start-up files may keep the output open, and go on printing.
  const letGo = () => {
    cancelTimeout();
    stdout.off('data', read).resume().unref();
    child.unref();
  };
  const fail = (error: Error) => {
    letGo();
    reject(error);
  };
  const giveUp = (reason: string) => {
    fail(new Error(reason));
    signalGroup(child, 'SIGHUP');
    setTimeout(signalGroup, KILL_GRACE_MS, child, 'SIGKILL').unref();
  };
  const cancelTimeout = afterAwake(timeoutMs, () => giveUp(`timed out after ${timeoutMs} ms`));
  const search = new ShellEnvSearch();
  const read = (chunk: string) => {
    const environment = search.push(chunk);
    if (environment) {
      letGo();
      resolve(environment);
    } else if (search.length >= MAX_OUTPUT_CHARS) {
      giveUp(`no environment in ${MAX_OUTPUT_CHARS} characters of output`);
    }
  };
  stdout.setEncoding('utf8').on('data', read);
  child.once('error', fail);
  child.once('close', (code) =>
    fail(new Error(`the login shell exited (code ${code}) without an environment`)),
  );
  return promise;
}

function defaultShell(): string {
  if (process.env.SHELL) return process.env.SHELL;
  try {
    return userInfo().shell || '/bin/sh';
  } catch {
    return '/bin/sh';
  }
}

function realPath(path: string): string | undefined {
  try {
    return realpathSync(path);
  } catch {
    return undefined;
  }
}

/** The user's shell, then the fallbacks, without duplicates. */
function* candidateShells(): Generator<string> {
  const first = defaultShell();
  yield first;
  const tried = new Set([realPath(first) ?? first]);
  for (const shell of FALLBACK_SHELLS) {
    const path = realPath(shell);
    if (!path || tried.has(path)) continue;
    tried.add(path);
    yield shell;
  }
}

/** Reads the environment from the first login shell that gives one. Undefined if none does. Never rejects. */
export async function loadLoginShellEnv(
  budgetMs = LOAD_BUDGET_MS,
): Promise<Environment | undefined> {
  if (process.platform === 'win32') return {};
  const deadline = performance.now() + budgetMs;
  const reasons: string[] = [];
  for (const shell of candidateShells()) {
    const timeoutMs = Math.round(deadline - performance.now());
    // A timer may fire a moment early.
    if (timeoutMs < 5) break;
    try {
      const environment = await readLoginShellEnv({ shell, timeoutMs });
      if (reasons.length) {
        console.warn(`Read the login shell environment with ${shell}, as ${reasons.join('; ')}`);
      }
      return environment;
    } catch (error) {
      reasons.push(`${shell}: ${(error as Error).message}`);
    }
  }
  console.warn(`Could not read the login shell environment: ${reasons.join('; ')}`);
  return undefined;
}
