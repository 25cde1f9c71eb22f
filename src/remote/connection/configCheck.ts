import { type ChildProcessByStdio, spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import { whySpawnFailed } from '../../util/childProcesses.ts';
import { RemoteError } from '../errors/remoteError.ts';
import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';
import { overridesFor, sshConfigProblem, usesProxy } from '../ssh/sshFailures.ts';
import { signalChild, trackChild } from './children.ts';
import { describeExit } from './hostTexts.ts';

const PROXY_CHECK_TIMEOUT_MS = 5000;
/** How long the output of an `ssh -G` that has exited is still read: a command that it ran may hold it open. */
const CONFIG_CHECK_GRACE_MS = 250;
const MAX_CONFIG_DUMP_CHARS = 2 ** 20;
/** Characters kept of the beginning of `ssh -G`'s stderr, and as many of its end. */
const MAX_CONFIG_ERROR_CHARS = 2 ** 14;
const MAX_CONFIG_ERROR_LINES_LOGGED = 20;

interface ConfigCheckOptions {
  env?: NodeJS.ProcessEnv;
  /** Aborts the check. */
  signal: AbortSignal;
  log: (line: string) => void;
  withUserPaths: (text: string) => string;
}

interface ConfigCheck {
  /** Whether the host is reached through a proxy or jump host. */
  proxied: boolean;
  /** Options that overrule settings with which the bootstrap script can't run. */
  overrides: string[];
}

/**
 * Lets ssh read its configuration without connecting. Rejects if ssh refuses it. Any other problem is
 * ignored, as the connect itself will report it.
 */
export async function checkConfig(
  ssh: string,
  args: string[],
  { env, signal, log, withUserPaths }: ConfigCheckOptions,
): Promise<ConfigCheck> {
  const { code, dump, stderr } = await dumpConfig(ssh, args, env, signal);
  const problem = code === 255 ? sshConfigProblem(stderr) : undefined;
  if (problem === undefined) {
    const isWhole = code === 0 && dump.length <= MAX_CONFIG_DUMP_CHARS;
    return { proxied: isWhole && usesProxy(dump), overrides: isWhole ? overridesFor(dump) : [] };
  }
  const lines = stderr.split(/[\r\n]+/).filter((line) => line.trim());
  for (const line of lines.slice(0, MAX_CONFIG_ERROR_LINES_LOGGED)) {
    log(`ssh -G: ${sanitizeRemoteText(withUserPaths(line))}`);
  }
  throw new RemoteError('SSH_CONFIG_INVALID', describeExit(code, null, withUserPaths(problem)));
}

interface ConfigDump {
  /** Exit code of `ssh -G`, null if it didn't start or was killed. */
  code: number | null;
  dump: string;
  /** The beginning, where ssh names the problem, and the end, where it refuses the file. */
  stderr: string;
}

async function dumpConfig(
  ssh: string,
  args: string[],
  env: NodeJS.ProcessEnv | undefined,
  signal: AbortSignal,
): Promise<ConfigDump> {
  const leadsGroup = process.platform !== 'win32';
  const result: ConfigDump = { code: null, dump: '', stderr: '' };
  let child: ChildProcessByStdio<null, Readable, Readable>;
  try {
    child = spawn(ssh, ['-G', ...args], {
      env,
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
      // In its own process group, so that an abort also ends the commands of `Match exec`. What these
      // leave running on purpose, such as an agent, survives a check that isn't aborted.
      detached: leadsGroup,
    });
    if (child.pid === undefined) throw await whySpawnFailed(child);
  } catch {
    // The connect that follows reports why ssh can't start.
    return result;
  }
  trackChild(child, leadsGroup);
  const stop = () => signalChild(child, 'SIGTERM');
  child.stdout.setEncoding('utf8').on('data', (chunk) => {
    if (result.dump.length > MAX_CONFIG_DUMP_CHARS) return;
    result.dump += chunk;
    if (result.dump.length > MAX_CONFIG_DUMP_CHARS) stop();
  });
  child.stderr.setEncoding('utf8').on('data', (chunk) => {
    result.stderr = withoutMiddle(result.stderr + chunk);
  });
  signal.addEventListener('abort', stop);
  const timeout = setTimeout(stop, PROXY_CHECK_TIMEOUT_MS);
  let grace: NodeJS.Timeout;
  return new Promise((resolve) => {
    const end = (code: number | null) => {
      clearTimeout(timeout);
      clearTimeout(grace);
      signal.removeEventListener('abort', stop);
      child.stdout.destroy();
      child.stderr.destroy();
      resolve({ ...result, code });
    };
    child.on('exit', (code) => {
      grace = setTimeout(end, CONFIG_CHECK_GRACE_MS, code);
    });
    child.on('close', end);
  });
}

function withoutMiddle(text: string): string {
  if (text.length <= 2 * MAX_CONFIG_ERROR_CHARS) return text;
  return `${text.slice(0, MAX_CONFIG_ERROR_CHARS)}\n${text.slice(-MAX_CONFIG_ERROR_CHARS)}`;
}
