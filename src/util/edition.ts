import { app } from 'electron';

/** Whether this is the early-release edition. */
export function isForemarkBuild(name = app.getName()): boolean {
  return name.toLowerCase().includes('foremark');
}

/**
 * Whether the application runs from its sources. That includes runs through a renamed copy of Electron's executable,
 * for which `app.isPackaged` is true.
 */
export function isDevelopmentHost(packaged = app.isPackaged, env = process.env): boolean {
  return !packaged || env.VMR_DEV_HOST === '1';
}
