import type { Writable } from 'node:stream';
import type { ApplicationFacts } from './applicationFacts.ts';
import { baseLsArgs } from './lsArgs.ts';
import { wslExe, wslShellArgs } from './wsl/tool.ts';

export interface LsStartOptions {
  headless: boolean;
  /** Runs the server inside this distribution; `binaryPath` may begin with `$HOME`. */
  wsl?: { distro: string; binaryPath: string };
  hostBridge?: { url: string; token: string };
  /** Told after every successful start, the first included. */
  onPortChanged?: (port: number) => void;
  /** Told of every exit of a server that had reported its port, whatever the reason. */
  onExited?: () => void;
}

/** The program that is started, and its arguments. No secret is among them: others can read them. */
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
  // With this variable the server prints the addresses it wants opened.
  const script = `export VELMORA_VSCODE_HOST=1; exec "${wsl.binaryPath}" "$@"`;
  return { command: wslExe(), args: wslShellArgs(wsl.distro, script, args) };
}

/** Hands over the bridge's token, and leaves the input open only for those who go on using it. */
export function writeLsInput(stdin: Writable, { wsl, hostBridge, headless }: LsStartOptions): void {
  // A server that has ended before it read its input says so by its exit.
  stdin.on('error', () => {});
  if (hostBridge) stdin.write(wsl ? `${hostBridge.token}\n` : `${hostBridge.token}\n\n`);
  if (!wsl && !headless) stdin.end();
}
