/** The environment variables of computer use, and the paths of its native programs. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';

type Environment = NodeJS.ProcessEnv;

const HELPER_ENV_ALLOWLIST = ['PATH', 'HOME', 'TMPDIR', 'LANG'];

/** The environment of computer use. A packaged build ignores the developers' switches. */
export function cuaEnv(env: Environment, isPackaged: boolean): Environment {
  return isPackaged ? pick(env, (name) => !name.startsWith('VMR_')) : env;
}

/** The environment of the native programs. */
export function helperEnv(env: Environment, isPackaged: boolean): Environment {
  return isPackaged ? pick(env, (name) => HELPER_ENV_ALLOWLIST.includes(name)) : env;
}

const pick = (env: Environment, isWanted: (name: string) => boolean): Environment =>
  Object.fromEntries(Object.entries(env).filter(([name]) => isWanted(name)));

/** Whether Hub pages can watch the agents. */
export const previewEnabled = (env: Environment) => env.VMR_DESKTOP_PREVIEW !== '0';

/** Whether paired remote devices can watch the agents too. */
export const remoteViewEnabled = (env: Environment) => env.VMR_DESKTOP_REMOTE_VIEW === '1';

export const desktopHelperPath = () => programPath('vmr-desktop-helper');

/** Absent if the program isn't installed: agents are offered scripts only if it is. */
export function desktopScriptPath(): string | undefined {
  const path = programPath('vmr-desktop-script');
  return existsSync(path) ? path : undefined;
}

/** The program that sends video to viewers. */
export const desktopRtcPath = (env: Environment) =>
  env.VMR_DESKTOP_RTC || programPath('vmr-desktop-rtc');

const programPath = (name: string) =>
  join(app.isPackaged ? process.resourcesPath : app.getAppPath(), 'bin', name);
