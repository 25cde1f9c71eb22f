import { afterEach } from 'node:test';

/** Restores the environment variables after each test of the file. */
export function restoreEnvironment(): void {
  const own = { ...process.env };
  afterEach(() => {
    // Changed in place, since `spawn` searches programs with the PATH of the original object.
    for (const name of Object.keys(process.env)) if (!(name in own)) delete process.env[name];
    Object.assign(process.env, own);
  });
}
