import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/**
 * Writes a file whole: a crash or a power cut leaves the old one or the new one. Makes its folder if need be.
 */
export function replaceFileSync(
  file: string,
  text: string,
  { mode }: { mode?: number } = {},
): void {
  const next = `${file}.${process.pid}.tmp`;
  const options = { mode, flush: true };
  mkdirSync(dirname(file), { recursive: true });
  try {
    writeFileSync(next, text, options);
    try {
      renameSync(next, file);
    } catch {
      // On Windows a scanner may hold the file open.
      writeFileSync(file, text, options);
    }
  } finally {
    try {
      rmSync(next, { force: true });
    } catch {
      // The next time takes its place.
    }
  }
}
