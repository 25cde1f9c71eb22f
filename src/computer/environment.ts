/** What computer use, and the native programs that it starts, get to see of the environment. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { app } from 'electron';

type Environment = NodeJS.ProcessEnv;

const HELPER_ENV_ALLOWLIST = ['PATH', 'HOME', 'TMPDIR', 'LANG'];

/** No switch for developers acts in a packaged build. */
export function cuaEnv(env: Environment, isPackaged: boolean): Environment {
  return isPackaged ? pick(env, (name) => !name.startsWith('VMR_')) : env;
}

export function helperEnv(env: Environment, isPackaged: boolean): Environment {
  return isPackaged ? pick(env, (name) => HELPER_ENV_ALLOWLIST.includes(name)) : env;
}

const pick = (env: Environment, isWanted: (name: string) => boolean): Environment =>
  Object.fromEntries(Object.entries(env).filter(([name]) => isWanted(name)));

/** Whether people can watch the agents. */
export const previewEnabled = (env: Environment) => env.VMR_DESKTOP_PREVIEW !== '0';

/** Whether the devices that the user agrees to can do so from elsewhere. */
export const remoteViewEnabled = (env: Environment) => env.VMR_DESKTOP_REMOTE_VIEW === '1';

export const desktopHelperPath = () => programPath('vmr-desktop-helper');

/** Only where it is installed: scripts are offered by its mere presence. */
export function desktopScriptPath(): string | undefined {
  const path = programPath('vmr-desktop-script');
  return existsSync(path) ? path : undefined;
}

/** The program that sends pictures to viewers. */
export const desktopRtcPath = (env: Environment) =>
  env.VMR_DESKTOP_RTC || programPath('vmr-desktop-rtc');

const programPath = (name: string) =>
  join(app.isPackaged ? process.resourcesPath : app.getAppPath(), 'bin', name);
