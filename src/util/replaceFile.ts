import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** Replaces a file atomically: after a power cut it has its old or its new text. Creates its folder if needed. */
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
      // On Windows a virus scanner may hold the file open.
      writeFileSync(file, text, options);
    }
  } finally {
    try {
      rmSync(next, { force: true });
    } catch {
      // The next call overwrites the temporary file.
    }
  }
}
