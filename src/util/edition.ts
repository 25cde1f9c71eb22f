import { app } from 'electron';

/** Whether this is the early-release edition. */
export function isForemarkBuild(): boolean {
  return app.getName().toLowerCase().includes('foremark');
}

/**
 * Whether the application runs from its sources. That includes runs through a renamed copy of Electron's executable,
 * for which `app.isPackaged` is true.
 */
export function isDevelopmentHost(): boolean {
  return !app.isPackaged || process.env.VMR_DEV_HOST === '1';
}
