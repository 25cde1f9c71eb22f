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

export interface HelperStart {
  pid: number;
  args: string[];
  env: Record<string, string>;
}
export interface HelperRequest {
  op: string;
  [field: string]: unknown;
}

/** The folder of a test's own that the native programs of computer use lie in. */
export class DesktopPrograms {
  readonly dir = mkdtempSync(join(tmpdir(), 'hub-desktop-'));
  readonly helper = join(this.dir, 'bin/vmr-desktop-helper');
  readonly script = join(this.dir, 'bin/vmr-desktop-script');
  readonly #journal = join(this.dir, 'helper.jsonl');

  constructor() {
    writeFileSync(this.#journal, '');
    const call = `runHelper(${JSON.stringify(this.#journal)})`;
    writeProgram(this.helper, new URL('helper.ts', import.meta.url), call);
  }

  /** Without it agents can't run scripts. */
  installScript(): void {
    writeProgram(this.script, new URL('scriptExecutable.ts', import.meta.url), 'runScript()');
  }

  /** The runs of the helper that serve, or only tell of the desktop. */
  starts(mode: 'serve' | 'probe' = 'serve'): HelperStart[] {
    const starts = this.#notes().filter((note) => 'pid' in note) as HelperStart[];
    return starts.filter(({ args }) => args[0] === mode);
  }

  /** What the helper was asked, over all its runs. */
  requests(op: string): HelperRequest[] {
    return this.#notes().filter((note) => 'op' in note && note.op === op) as HelperRequest[];
  }

  #notes(): (HelperStart | HelperRequest)[] {
    const lines = readFileSync(this.#journal, 'utf8').split('\n').slice(0, -1);
    return lines.map((line) => JSON.parse(line));
  }

  [Symbol.dispose](): void {
    rmSync(this.dir, { recursive: true });
  }
}
