import { join } from 'node:path/win32';

/** The WSL command-line tool. */
export const WSL_EXE = join(process.env.SystemRoot || 'C:\\Windows', 'System32', 'wsl.exe');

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
