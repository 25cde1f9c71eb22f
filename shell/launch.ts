/** The script that runs an application on the stand-in shell. Its first argument is the application's folder. */
export const SHELL_ENTRY = 'shell/run.ts';
/**
 * Keeps `process.exit` from hanging now and then: it waits for a thread that compiles functions, while that thread waits
 * for a garbage collection.
 */
export const SAFE_EXIT = '--no-concurrent-sparkplug';
export const SHELL_NODE_OPTIONS = [
  '--disable-warning=ExperimentalWarning',
  SAFE_EXIT,
  // In MiB. With the small default, loading the modules causes many garbage collections.
  '--max-semi-space-size=64',
  '--import',
  './shell/register.ts',
];
/** Keeps compiled modules between runs. */
export const SHELL_ENVIRONMENT = { NODE_COMPILE_CACHE: 'node_modules/.cache/node' };
