import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

/** The shell's own switch for running scripts on the application's executable. */
const RUN_AS_NODE_ENV = 'ELECTRON_RUN_AS_NODE';

/** The executable that runs scripts; on macOS the helper, which shows no icon in the Dock. */
export function shellNodeBinary(
  executable = process.execPath,
  platform = process.platform,
): string {
  if (platform !== 'darwin') return executable;
  const helper = `${basename(executable)} Helper`;
  const bundle = join(dirname(executable), '..', 'Frameworks', `${helper}.app`);
  const path = join(bundle, 'Contents', 'MacOS', helper);
  return existsSync(path) ? path : executable;
}

const shellQuote = (word: string) => `'${word.replaceAll("'", "'\\''")}'`;

/** An sh script that runs its arguments, after the given ones, on the application's executable. */
export function nodeWrapperScript(binary: string, ...args: string[]): string {
  const words = [binary, ...args].map(shellQuote).join(' ');
  return `#!/bin/sh\n${RUN_AS_NODE_ENV}=1 exec ${words} "$@"\n`;
}

interface NodeWrapperOptions {
  platform: NodeJS.Platform;
  isPackaged: boolean;
  userDataDir: string;
  /** The folder whose `node_modules` serve a run from the sources. */
  projectDir: string;
}

/** The new PATH and the wrapper's file, which only packaged builds need. */
export function getNodeWrapperPaths(
  envPath: string | undefined,
  options: NodeWrapperOptions,
): { newEnvPath: string; nodeWrapperPath?: string } {
  const { platform, isPackaged, userDataDir, projectDir } = options;
  const isWindows = platform === 'win32';
  const binPath = isPackaged ? join(userDataDir, 'bin') : join(projectDir, 'node_modules', '.bin');
  // An empty entry would stand for whatever folder a process happens to be in.
  const newEnvPath = [binPath, envPath].filter(Boolean).join(isWindows ? ';' : ':');
  if (!isPackaged) return { newEnvPath };
  return { newEnvPath, nodeWrapperPath: join(binPath, isWindows ? 'vmr-node.cmd' : 'vmr-node') };
}

/**
 * Puts a folder first on the PATH of `env` from which the server, and whatever it starts, can run
 * scripts on a machine without a script runtime of its own.
 */
export function setupNodeWrapper(env: NodeJS.ProcessEnv, options: NodeWrapperOptions): void {
  const isWindows = options.platform === 'win32';
  const isPathKey = (key: string) => key.toUpperCase() === 'PATH';
  const pathKey = (isWindows && Object.keys(env).find(isPathKey)) || 'PATH';
  const { newEnvPath, nodeWrapperPath } = getNodeWrapperPaths(env[pathKey], options);
  env[pathKey] = newEnvPath;
  if (!nodeWrapperPath) return;

  // Without the code page of UTF-8, Windows misreads a user's name such as "Jörg" in the path.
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
