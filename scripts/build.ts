import { globSync, mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type BuildOptions, build } from 'esbuild';
import manifest from '../package.json' with { type: 'json' };

const root = join(import.meta.dirname, '..');

async function bundle(options: BuildOptions): Promise<void> {
  // No minifying and no lowering, as some functions are sent to pages as source text.
  const common = { absWorkingDir: root, bundle: true, logLevel: 'warning', write: false } as const;
  const { outputFiles } = await build({ ...options, ...common });
  for (const { path, contents } of outputFiles) {
    // Replaced at once, since another run in this checkout may be reading the file.
    const unfinished = `${path}.${process.pid}`;
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(unfinished, contents);
    renameSync(unfinished, path);
  }
}

/**
 * Bundles each `.page.ts` file of the application into a script of its own. The script puts the file's exports
 * into a global `page`, where `src/util/pageCall.ts` finds them.
 */
export async function buildPages(): Promise<void> {
  const entryPoints = globSync('src/**/*.page.ts', { cwd: root });
  await bundle({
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

/** Bundles the main process for Electron, which can't run TypeScript. The packages it needs at run time stay outside. */
export async function buildMain(outfile = 'dist/main.cjs'): Promise<void> {
  await bundle({
    entryPoints: ['src/core/main.ts'],
    outfile,
    format: 'cjs',
    platform: 'node',
    target: 'node24',
    external: ['electron', 'original-fs', ...Object.keys(manifest.dependencies)],
    loader: { '.sh': 'text' },
  });
}
