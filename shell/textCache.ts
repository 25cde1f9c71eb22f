import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const FOLDER = join(process.env.NODE_COMPILE_CACHE ?? tmpdir(), 'kept-texts');

const pathOf = (key: string) => join(FOLDER, createHash('sha256').update(key).digest('hex'));

/** Returns a text that an earlier run has cached. The key must contain all that the text depends on. */
export function cachedText(key: string): string | undefined {
  try {
    return readFileSync(pathOf(key), 'utf8');
  } catch {
    return undefined;
  }
}

export function cacheText(key: string, text: string): void {
  const path = pathOf(key);
  mkdirSync(FOLDER, { recursive: true });
  // Replaced at once, since another run may be reading or writing the same file.
  writeFileSync(`${path}.${process.pid}`, text);
  renameSync(`${path}.${process.pid}`, path);
}
