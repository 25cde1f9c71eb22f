/*
 * Compares the relative imports in the source folders with the table in ARCHITECTURE.md, and
 * collects those that the table doesn't permit.
 */
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { dirname, join, normalize, sep } from 'node:path';
import { test } from 'node:test';

const root = join(import.meta.dirname, '..');
const read = (file: string) => readFileSync(join(root, file), 'utf8');

test('each folder of src imports only the folders that ARCHITECTURE.md names for it', () => {
  // The greedy `.*` makes the second group the row's last cell.
  const rows = read('ARCHITECTURE.md').matchAll(/^\| `src\/(\w+)` \|.*\| (.+) \|$/gm);
  const mayImport = new Map(Array.from(rows, ([, folder = '', list = '']) => [folder, list]));
  const wrong: string[] = [];
  const files = globSync('src/**/*.ts', { cwd: root, exclude: ['**/*.test.ts', '**/*.bench.ts'] });
  // Without a file to read, the test would pass without checking anything.
  assert.ok(files.length > 0);
  for (const file of files) {
    const folder = file.split(sep)[1] ?? '';
    // A folder without a row may import from itself alone.
    const allowed = mayImport.get(folder) ?? '';
    for (const [, path = ''] of read(file).matchAll(/(?:from|import\()\s*'(\.[^']+)'/g)) {
      // From `src/a/x.ts`, the path `../b/y.ts` gives `src` and `b`.
      const [top, other] = normalize(join(dirname(file), path)).split(sep);
      const isAllowed = other === folder || allowed === 'all' || allowed.includes(`\`${other}\``);
      if (top !== 'src' || !isAllowed) wrong.push(`${file} imports ${path}`);
    }
  }
  assert.deepEqual(wrong, []);
});
