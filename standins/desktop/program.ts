import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';

/**
 * Writes an executable that calls a function of a module. Started without an environment, it would find
 * nothing by name.
 */
export function writeProgram(path: string, module: URL | string, call: string): void {
  mkdirSync(dirname(path), { recursive: true });
  const start = `import(${JSON.stringify(module)}).then((it) => it.${call});`;
  writeFileSync(path, `#!${process.execPath}\n${start}\n`, { mode: 0o700 });
}

/** What the helper noted: how it was started, then each line that it got. */
export type HelperNote =
  | { pid: number; args: string[]; env: Record<string, string> }
  | { op: string; [field: string]: unknown };

/** The folder of a test's own that the native programs of computer use lie in. */
export class DesktopPrograms {
  readonly dir = mkdtempSync(join(tmpdir(), 'hub-desktop-'));
  readonly helper = join(this.dir, 'bin/vmr-desktop-helper');
  readonly #journal = join(this.dir, 'helper.jsonl');

  constructor() {
    writeFileSync(this.#journal, '');
    const call = `runHelper(${JSON.stringify(this.#journal)})`;
    writeProgram(this.helper, new URL('helper.ts', import.meta.url), call);
  }

  notes(): HelperNote[] {
    const lines = readFileSync(this.#journal, 'utf8').split('\n').slice(0, -1);
    return lines.map((line) => JSON.parse(line));
  }

  [Symbol.dispose](): void {
    rmSync(this.dir, { recursive: true });
  }
}
