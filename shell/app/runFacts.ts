import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { switches } from './commandLine.ts';

/** The settings of a run, which are known before the application's first module loads. */
export interface Run {
  appPath: string;
  /** Path of the executable. */
  exe: string;
  name: string;
  version: string;
  packaged: boolean;
  screen: { width: number; height: number };
  /** Bounds of the displays beside the primary one. */
  furtherDisplays: Electron.Rectangle[];
  /** macOS permissions of the application. */
  grants: { accessibility: boolean; screen: boolean };
}

export const run: Run = {
  appPath: process.cwd(),
  exe: process.execPath,
  name: 'Electron',
  version: '0.0.0',
  packaged: false,
  screen: { width: 1920, height: 1080 },
  furtherDisplays: [],
  grants: { accessibility: true, screen: true },
};

export function pathOf(name: Parameters<Electron.App['getPath']>[0]): string {
  const isMac = process.platform === 'darwin';
  const appData = process.env.XDG_CONFIG_HOME || join(homedir(), '.config');
  const userData = switches.get('user-data-dir') || join(appData, run.name);
  const paths: Partial<Record<typeof name, string>> = {
    home: homedir(),
    appData,
    userData,
    sessionData: userData,
    logs: isMac ? join(homedir(), 'Library/Logs', run.name) : join(userData, 'logs'),
    temp: tmpdir(),
    downloads: join(homedir(), 'Downloads'),
    exe: run.exe,
    module: dirname(run.exe),
  };
  const path = paths[name];
  if (!path) throw new Error(`The stand-in shell doesn't know the path "${name}"`);
  return path;
}
