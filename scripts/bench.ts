/** Runs all benchmarks, or those whose file names contain one of the given words. */
import { spawnSync } from 'node:child_process';
import { globSync } from 'node:fs';
import { join } from 'node:path';
import { buildPages } from './build.ts';

const root = join(import.meta.dirname, '..');
const words = process.argv.slice(2);
/** Each benchmark runs in its own process, with its own heap and Chromium. */
const RUN = ['--disable-warning=ExperimentalWarning', '--import', './shell/register.ts', '--eval'];

await buildPages();
for (const file of globSync('{shell,src,test}/**/*.bench.ts', { cwd: root }).sort()) {
  if (words.length > 0 && !words.some((word) => file.includes(word))) continue;
  console.log(`\n${file}`);
  const code = `import(${JSON.stringify(`./${file}`)}).then(({ bench }) => bench()).then(() => process.exit())`;
  const { status } = spawnSync(process.execPath, [...RUN, code], { cwd: root, stdio: 'inherit' });
  if (status !== 0) process.exitCode = 1;
}
