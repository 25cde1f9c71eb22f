import { spawn } from 'node:child_process';
import { realpathSync } from 'node:fs';
import type { Socket } from 'node:net';
import { userInfo } from 'node:os';
import { basename } from 'node:path';
import { endWithApplication, signalGroup, whySpawnFailed } from '../util/childProcesses.ts';
import { afterAwake } from './afterAwake.ts';
import {
  LOGIN_SHELL_DROPPED_VARS,
  LOGIN_SHELL_INJECTED_ENV,
  LOGIN_SHELLS_READING_STDIN,
} from './loginShellPolicy.ts';

export type Environment = Record<string, string>;

const DELIMITER = '_VMR_SHELL_ENV_DELIMITER_';
/**
 * `env` by its path: no alias of that name runs, and csh has no `command` to get round one. Where it can't
 * end values with a NUL, those with line breaks are cut.
 */
const COMMAND = `echo -n "${DELIMITER}"; /usr/bin/env -0 || /usr/bin/env; echo -n "${DELIMITER}"; exit`;
const MAX_OUTPUT_CHARS = 1_048_576;
/** Longer than a caller waits: a slow read can still answer the next one. */
const LOAD_BUDGET_MS = 60_000;
const KILL_GRACE_MS = 1000;
const FALLBACK_SHELLS = ['/bin/zsh', '/bin/bash'];
const SKIPPED_VARS = new Set([
  ...Object.keys(LOGIN_SHELL_INJECTED_ENV),
  ...LOGIN_SHELL_DROPPED_VARS,
]);

/** Titles and colours. Both kinds stop at a line's end: an unfinished one never swallows the next lines. */
const SEQUENCES = /\x1b\][^\x07\x1b\n]*(?:\x07|\x1b\\)?|\x1b\[[\d;?]*[\x20-\x2f]*[\x40-\x7e]/g;
const LEADING_SEQUENCES = new RegExp(`^(?:${SEQUENCES.source})+`);

/** The environment between the two markers, or undefined while it isn't there. */
export function parseShellEnvOutput(text: string): Environment | undefined {
  const opening = text.indexOf(DELIMITER);
  if (opening < 0) return undefined;
  const listing = text.slice(opening + DELIMITER.length);
  // Ended by NULs, values are whole and as they were set.
  const isExact = listing.includes('\0');
  const noise = isExact ? LEADING_SEQUENCES : SEQUENCES;
  const entries = listing.split(isExact ? '\0' : '\n').map((entry) => entry.replace(noise, ''));
  // A variable may hold the marker too (`_` does in some shells), but never at its start.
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

/** Searches output that arrives in chunks, in time linear in its length. */
export class ShellEnvSearch {
  #output = '';
  #recent = '';

  get length(): number {
    return this.#output.length;
  }

  push(chunk: string): Environment | undefined {
    this.#output += chunk;
    // Only a chunk that completes a marker can complete the listing: parse nothing in vain.
    this.#recent = this.#recent.slice(1 - DELIMITER.length) + chunk;
    return this.#recent.includes(DELIMITER) ? parseShellEnvOutput(this.#output) : undefined;
  }
}

/** Runs one login shell and resolves with its environment as soon as that is printed. */
export async function readLoginShellEnv(options: {
  shell: string;
  timeoutMs: number;
}): Promise<Environment> {
  const { shell, timeoutMs } = options;
  if (process.platform === 'win32') return {};
  const readsStdin = LOGIN_SHELLS_READING_STDIN.includes(basename(shell));
  const child = spawn(shell, readsStdin ? ['-l'] : ['-ilc', COMMAND], {
    // A session of its own: no terminal to take over, and one group to signal.
    detached: true,
    stdio: [readsStdin ? 'pipe' : 'ignore', 'pipe', 'ignore'],
    env: { ...process.env, ...LOGIN_SHELL_INJECTED_ENV },
  });
  if (child.pid === undefined) throw await whySpawnFailed(child);
  endWithApplication(child, 'SIGKILL', { group: true });
  const stdout = child.stdout as Socket;
  child.stdin?.on('error', () => {}).end(`${COMMAND}\n`);

  const { promise, resolve, reject } = Promise.withResolvers<Environment>();
  // Jobs that start-up files left behind may hold the output open and go on printing for ever.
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

/** The user's shell, then those that may do when it fails, each file only once. */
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

/** The environment of the first login shell that tells it, or undefined. Never rejects. */
export async function loadLoginShellEnv(
  budgetMs = LOAD_BUDGET_MS,
): Promise<Environment | undefined> {
  if (process.platform === 'win32') return {};
  const deadline = Date.now() + budgetMs;
  const reasons: string[] = [];
  for (const shell of candidateShells()) {
    const timeoutMs = deadline - Date.now();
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
