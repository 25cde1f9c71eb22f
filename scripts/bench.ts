/** Runs every benchmark, or those whose file names hold one of the given words. */
import { globSync } from 'node:fs';
import { join } from 'node:path';
import '../shell/register.ts';
import { buildPages } from './build.ts';

const root = join(import.meta.dirname, '..');
const words = process.argv.slice(2);

await buildPages();
for (const file of globSync('{shell,src,test}/**/*.bench.ts', { cwd: root }).sort()) {
  if (words.length > 0 && !words.some((word) => file.includes(word))) continue;
  console.log(`\n${file}`);
  const { bench } = await import(join(root, file));
  await bench();
}
