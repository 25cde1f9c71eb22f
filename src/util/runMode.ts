/** Runs without any window. The same variable makes the shell itself run without a display. */
export const HEADLESS = process.env.ELECTRON_OZONE_PLATFORM_HINT === 'headless';

/** A development page, loaded without any language server. */
export const DEV_URL = process.env.DEV_URL || undefined;
