import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';

const CALL_TIMEOUT_MS = 30_000;

/** Path of the WSL command-line tool. */
export const wslExe = () => join(process.env.SystemRoot || 'C:\\Windows', 'System32', 'wsl.exe');

export const isWslAvailable = () => process.platform === 'win32' && existsSync(wslExe());

/** Decodes output of `wsl.exe`: its own is UTF-16LE, that of the programs that it runs is UTF-8. */
export function decodeWslOutput(bytes: Buffer): string {
  return bytes.includes(0) ? bytes.toString('utf16le').replace(/^\ufeff/, '') : bytes.toString();
}

/** Runs `wsl.exe` and resolves with its output. */
export async function execWsl(args: readonly string[]): Promise<string> {
  const options = { encoding: 'buffer', timeout: CALL_TIMEOUT_MS, windowsHide: true } as const;
  try {
    const { stdout } = await promisify(execFile)(wslExe(), args, options);
    return decodeWslOutput(stdout);
  } catch (error) {
    const { message, stderr } = error as Error & { stderr: Buffer };
    // The other lines repeat the error output, undecoded.
    const [reason] = message.split('\n', 1);
    throw new Error(`wsl.exe ${args.join(' ')} failed: ${reason}\n${decodeWslOutput(stderr)}`);
  }
}

/**
 * Arguments of `wsl.exe` that run an sh script in a distribution. Values are passed as the script's positional
 * parameters, and need no quoting.
 */
export function wslShellArgs(
  distro: string,
  script: string,
  positional: readonly string[] = [],
): string[] {
  return ['-d', distro, '--exec', 'sh', '-c', script, 'sh', ...positional];
}
