import { globSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import manifest from '../package.json' with { type: 'json' };

const root = join(import.meta.dirname, '..');

/** Names and code stay as written: some functions are sent to pages as source text. */
const common = { absWorkingDir: root, bundle: true, logLevel: 'warning' } as const;

/**
 * Bundles each script that runs inside a page into one file of its own. What it exports is found under
 * `page`, for those who call it from outside (`src/util/pageCall.ts`).
 */
export async function buildPages(): Promise<void> {
  const entryPoints = globSync('src/**/*.page.ts', { cwd: root });
  await build({
    ...common,
    entryPoints,
    entryNames: '[name]',
    outdir: 'dist/pages',
    format: 'iife',
    globalName: 'page',
    platform: 'browser',
    target: 'esnext',
    external: ['electron'],
  });
}

/**
 * Bundles the main process for Electron, which runs no TypeScript. Only what a user's machine gets
 * beside it stays outside.
 */
export async function buildMain(outfile = 'dist/main.cjs'): Promise<void> {
  await build({
    ...common,
    entryPoints: ['src/core/main.ts'],
    outfile,
    format: 'cjs',
    platform: 'node',
    target: 'node24',
    external: ['electron', 'original-fs', ...Object.keys(manifest.dependencies)],
    loader: { '.sh': 'text' },
  });
}
