import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';

/**
 * Writes an executable that calls a function of a module. It names all files by their full paths, as it may be
 * started without an environment.
 */
export function writeProgram(path: string, module: URL | string, call: string, prelude = ''): void {
  mkdirSync(dirname(path), { recursive: true });
  const start = `import(${JSON.stringify(module)}).then((it) => it.${call});`;
  writeFileSync(path, `#!${process.execPath}\n${prelude}\n${start}\n`, { mode: 0o700 });
}

/** The file by which a test answers the helper's pairing prompt. */
export const PROMPT_ANSWER = 'prompt-answer.json';

export interface ProgramStart {
  program: string;
  pid: number;
  args: string[];
  env: Record<string, string>;
}

export interface HelperRequest {
  op: string;
  [field: string]: unknown;
}

/** A test's own folder with the native programs of computer use, and a journal of what they were asked. */
export class DesktopPrograms {
  readonly dir = mkdtempSync(join(tmpdir(), 'hub-desktop-'));
  readonly helper = join(this.dir, 'bin/vmr-desktop-helper');
  readonly script = join(this.dir, 'bin/vmr-desktop-script');
  readonly sidecar = join(this.dir, 'bin/vmr-desktop-rtc');
  readonly #journal = join(this.dir, 'journal.jsonl');

  constructor() {
    writeFileSync(this.#journal, '');
    this.#install(this.helper, 'helper.ts', `runHelper(${JSON.stringify(this.#journal)})`);
  }

  /** Installs the program that runs agents' scripts. Without it they can't run any. */
  installScript(): void {
    this.#install(this.script, 'scriptExecutable.ts', 'runScript()');
  }

  /** Installs the program that sends video of the agents' windows. Without it nobody can watch them. */
  installSidecar(): void {
    this.#install(this.sidecar, 'rtcSidecar.ts', 'runSidecar()');
  }

  /** The runs of a program so far. */
  starts(path: string, mode = 'serve'): ProgramStart[] {
    const starts = this.#notes().filter((note) => 'pid' in note) as ProgramStart[];
    return starts.filter(({ program, args }) => program === basename(path) && args[0] === mode);
  }

  /** The helper's requests of one kind, over all its runs. */
  requests(op: string): HelperRequest[] {
    return this.#notes().filter((note) => 'op' in note && note.op === op) as HelperRequest[];
  }

  /** Answers the pairing prompt that is open, or else the next one. */
  answerPrompt(answer: { allowed: boolean; reason?: string }): void {
    writeFileSync(join(this.dir, PROMPT_ANSWER), JSON.stringify(answer));
  }

  [Symbol.dispose](): void {
    // A program that is just ending may still write to the journal.
    rmSync(this.dir, { recursive: true, maxRetries: 5 });
  }

  #install(path: string, file: string, call: string): void {
    const journal = JSON.stringify(this.#journal);
    const start = `{ program: ${JSON.stringify(basename(path))}, pid: process.pid, args: process.argv.slice(2), env: process.env }`;
    const note = `require('node:fs').appendFileSync(${journal}, JSON.stringify(${start}) + '\\n');`;
    writeProgram(path, new URL(file, import.meta.url), call, note);
  }

  #notes(): (ProgramStart | HelperRequest)[] {
    const lines = readFileSync(this.#journal, 'utf8').split('\n').slice(0, -1);
    return lines.map((line) => JSON.parse(line));
  }
}
