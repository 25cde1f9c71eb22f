import { app } from 'electron';

/** Whether this is the early-release edition. */
export function isForemarkBuild(name = app.getName()): boolean {
  return name.toLowerCase().includes('foremark');
}

/**
 * Whether the application runs from its sources. A development launch through a copy of the stock
 * runtime counts too, although the shell takes its executable's name for a packaged build.
 */
export function isDevelopmentHost(packaged = app.isPackaged, env = process.env): boolean {
  return !packaged || env.VMR_DEV_HOST === '1';
}
