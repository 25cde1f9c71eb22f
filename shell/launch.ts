/** How a process of the stand-in shell is started: the application's folder is its first argument. */
export const SHELL_ENTRY = 'shell/run.ts';
export const SHELL_NODE_OPTIONS = [
  '--disable-warning=ExperimentalWarning',
  // In MiB: loading many modules would fill a small nursery again and again.
  '--max-semi-space-size=64',
  '--import',
  './shell/register.ts',
];
/** Compiled modules are kept between runs. */
export const SHELL_ENVIRONMENT = { NODE_COMPILE_CACHE: 'node_modules/.cache/node' };
