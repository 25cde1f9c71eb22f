import type { Writable } from 'node:stream';
import type { ApplicationFacts } from './applicationFacts.ts';
import { baseLsArgs } from './lsArgs.ts';
import { wslExe, wslShellArgs } from './wsl/tool.ts';

export interface LsStartOptions {
  headless: boolean;
  /** The WSL distribution in which to run the server. `binaryPath` may begin with `$HOME`. */
  wsl?: { distro: string; binaryPath: string };
  hostBridge?: { url: string; token: string };
  /** Called after every successful start, also the first. */
  onPortChanged?: (port: number) => void;
  /** Called at every exit of a server that had reported its port. */
  onExited?: () => void;
}

/** Command line of the language server. It holds no secrets, since other users can read it. */
export function lsCommand(
  app: ApplicationFacts,
  lsBinary: string,
  port: number,
  { wsl, hostBridge, headless }: LsStartOptions,
): { command: string; args: string[] } {
  const args = baseLsArgs({
    ideVersion: app.version,
    httpsServerPort: port,
    appDataDir: app.appDataDirName,
  });
  args.push('--enable_sidecars');
  if (hostBridge) {
    args.push(`--host_bridge_url=${hostBridge.url}`, '--read_host_bridge_token_from_stdin');
  }
  if (headless) args.push('--headless');
  if (!wsl) return { command: lsBinary, args };
  args.push('--exit_on_stdin_close');
  // Has the server print the addresses of pages to open, as it can't open them itself.
  const script = `export VELMORA_VSCODE_HOST=1; exec "${wsl.binaryPath}" "$@"`;
  return { command: wslExe(), args: wslShellArgs(wsl.distro, script, args) };
}

/** Writes the host bridge's token to the server's input, and closes that unless it is needed later. */
export function writeLsInput(stdin: Writable, { wsl, hostBridge, headless }: LsStartOptions): void {
  // Writing fails if the server has exited, which is handled elsewhere.
  stdin.on('error', () => {});
  if (hostBridge) stdin.write(wsl ? `${hostBridge.token}\n` : `${hostBridge.token}\n\n`);
  if (!wsl && !headless) stdin.end();
}
