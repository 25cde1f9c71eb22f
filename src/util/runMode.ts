/** Whether the application runs without windows. Electron reads the same variable, and then needs no display. */
export const HEADLESS = process.env.ELECTRON_OZONE_PLATFORM_HINT === 'headless';

/** Address of a development page, which windows show instead of the language server's. No server is started then. */
export const DEV_URL = process.env.DEV_URL || undefined;
