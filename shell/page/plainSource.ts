import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { stripTypeScriptTypes } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const CACHE = join(process.env.NODE_COMPILE_CACHE ?? tmpdir(), 'plain-sources');

/**
 * A TypeScript file's code without its types. Node needs a fifth of a second to load what strips
 * them, so the results are kept between runs.
 */
export function plainSource(file: URL): string {
  const source = readFileSync(file, 'utf8');
  const kept = join(CACHE, `${createHash('sha256').update(source).digest('hex')}.js`);
  if (existsSync(kept)) return readFileSync(kept, 'utf8');
  const plain = stripTypeScriptTypes(source);
  mkdirSync(CACHE, { recursive: true });
  // Another run may be reading or writing the same file.
  writeFileSync(`${kept}.${process.pid}`, plain);
  renameSync(`${kept}.${process.pid}`, kept);
  return plain;
}
