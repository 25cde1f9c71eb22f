import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

/** Environment variable that makes Electron's executable run scripts as Node does. */
const RUN_AS_NODE_ENV = 'ELECTRON_RUN_AS_NODE';

/** The executable to run scripts with. On macOS that is Electron's helper, which shows no icon in the Dock. */
export function shellNodeBinary(): string {
  const executable = process.execPath;
  if (process.platform !== 'darwin') return executable;
  const helper = `${basename(executable)} Helper`;
  const bundle = join(dirname(executable), '..', 'Frameworks', `${helper}.app`);
  const path = join(bundle, 'Contents', 'MacOS', helper);
  return existsSync(path) ? path : executable;
}

const shellQuote = (word: string) => `'${word.replaceAll("'", "'\\''")}'`;

/** Text of an sh script that calls the executable as Node, with the given arguments and then its own. */
export function nodeWrapperScript(binary: string, ...args: string[]): string {
  const words = [binary, ...args].map(shellQuote).join(' ');
  return `#!/bin/sh\n${RUN_AS_NODE_ENV}=1 exec ${words} "$@"\n`;
}

interface NodeWrapperOptions {
  platform: NodeJS.Platform;
  isPackaged: boolean;
  userDataDir: string;
  /** The folder with `node_modules`, used in a run from the sources. */
  projectDir: string;
}

/** The new PATH, and the wrapper script's path, which only packaged builds have. */
export function getNodeWrapperPaths(
  envPath: string | undefined,
  options: NodeWrapperOptions,
): { newEnvPath: string; nodeWrapperPath?: string } {
  const { platform, isPackaged, userDataDir, projectDir } = options;
  const isWindows = platform === 'win32';
  const binPath = isPackaged ? join(userDataDir, 'bin') : join(projectDir, 'node_modules', '.bin');
  // An empty entry in PATH would mean the current folder.
  const newEnvPath = [binPath, envPath].filter(Boolean).join(isWindows ? ';' : ':');
  if (!isPackaged) return { newEnvPath };
  return { newEnvPath, nodeWrapperPath: join(binPath, isWindows ? 'vmr-node.cmd' : 'vmr-node') };
}

/**
 * Adds a folder to the beginning of PATH with a command that runs scripts as Node does, so that the language server and
 * its children need no Node on the user's computer.
 */
export function setupNodeWrapper(env: NodeJS.ProcessEnv, options: NodeWrapperOptions): void {
  const isWindows = options.platform === 'win32';
  const isPathKey = (key: string) => key.toUpperCase() === 'PATH';
  const pathKey = (isWindows && Object.keys(env).find(isPathKey)) || 'PATH';
  const { newEnvPath, nodeWrapperPath } = getNodeWrapperPaths(env[pathKey], options);
  env[pathKey] = newEnvPath;
  if (!nodeWrapperPath) return;

  // Without the code page for UTF-8, Windows misreads paths such as "C:\Users\Jörg".
  const script = isWindows
    ? `@echo off\nchcp 65001 >nul\nset ${RUN_AS_NODE_ENV}=1\n"${process.execPath}" %*\n`
    : nodeWrapperScript(shellNodeBinary());
  try {
    mkdirSync(dirname(nodeWrapperPath), { recursive: true });
    if (existsSync(nodeWrapperPath) && readFileSync(nodeWrapperPath, 'utf8') === script) return;
    writeFileSync(nodeWrapperPath, script);
    if (!isWindows) chmodSync(nodeWrapperPath, 0o755);
  } catch (error) {
    console.error(`Failed to create node wrapper: ${error}`);
  }
}
