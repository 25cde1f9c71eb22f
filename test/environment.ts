import { afterEach } from 'node:test';

/** Undoes, after each test of the file, whatever it changed in the environment variables. */
export function restoreEnvironment(): void {
  const own = { ...process.env };
  afterEach(() => {
    // Not a new object: only the real one is what started programs are searched with.
    for (const name of Object.keys(process.env)) if (!(name in own)) delete process.env[name];
    Object.assign(process.env, own);
  });
}
