import { readFileSync } from 'node:fs';
import { stripTypeScriptTypes } from 'node:module';
import { cachedText, cacheText } from './textCache.ts';

/** A TypeScript file's code without its types. Cached, as Node needs a fifth of a second to load what strips them. */
export function plainSource(file: URL): string {
  const source = readFileSync(file, 'utf8');
  const kept = cachedText(source);
  if (kept !== undefined) return kept;
  const plain = stripTypeScriptTypes(source);
  cacheText(source, plain);
  return plain;
}
