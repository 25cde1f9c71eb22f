import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';

const CALL_TIMEOUT_MS = 30_000;

/** The WSL command-line tool. */
export const wslExe = () => join(process.env.SystemRoot || 'C:\\Windows', 'System32', 'wsl.exe');

export function isWslAvailable(platform = process.platform): boolean {
  return platform === 'win32' && existsSync(wslExe());
}

/** The tool itself writes UTF-16LE, the programs that it runs write UTF-8. */
export function decodeWslOutput(bytes: Buffer): string {
  return bytes.includes(0) ? bytes.toString('utf16le').replace(/^\ufeff/, '') : bytes.toString();
}

/** Runs the tool for a short call and resolves with what it prints. */
export async function execWsl(args: readonly string[]): Promise<string> {
  const options = { encoding: 'buffer', timeout: CALL_TIMEOUT_MS, windowsHide: true } as const;
  try {
    const { stdout } = await promisify(execFile)(wslExe(), args, options);
    return decodeWslOutput(stdout);
  } catch (error) {
    const { message, stderr } = error as Error & { stderr: Buffer };
    // Node repeats the error output there, undecoded.
    const [reason] = message.split('\n', 1);
    throw new Error(`wsl.exe ${args.join(' ')} failed: ${reason}\n${decodeWslOutput(stderr)}`);
  }
}

/**
 * The tool's arguments that run an sh script in a distribution. Values go in as the script's
 * positional parameters, so that nothing has to be quoted into it and no other shell reads it.
 */
export function wslShellArgs(
  distro: string,
  script: string,
  positional: readonly string[] = [],
): string[] {
  return ['-d', distro, '--exec', 'sh', '-c', script, 'sh', ...positional];
}
