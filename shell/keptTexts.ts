import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const FOLDER = join(process.env.NODE_COMPILE_CACHE ?? tmpdir(), 'kept-texts');

const pathOf = (key: string) => join(FOLDER, createHash('sha256').update(key).digest('hex'));

/** What an earlier run has found out and needn't again. The key names all that it depends on. */
export function keptText(key: string): string | undefined {
  try {
    return readFileSync(pathOf(key), 'utf8');
  } catch {
    return undefined;
  }
}

export function keepText(key: string, text: string): void {
  const path = pathOf(key);
  mkdirSync(FOLDER, { recursive: true });
  // Another run may be reading or writing the same file.
  writeFileSync(`${path}.${process.pid}`, text);
  renameSync(`${path}.${process.pid}`, path);
}
