import type {
  ScriptDiagnostics,
  ScriptOutcome,
  ScriptRunnerOptions,
  ScriptRunOptions,
} from './contract.ts';
import { ScriptRun } from './run.ts';

/** Runs agents' scripts, one at a time, each in a child that can do nothing but ask the host. */
export class ScriptRunner {
  lastDiagnostics: ScriptDiagnostics | undefined;
  readonly #options: ScriptRunnerOptions;
  #active: ScriptRun | undefined;

  constructor(options: ScriptRunnerOptions) {
    this.#options = options;
  }

  get running(): boolean {
    return this.#active !== undefined;
  }

  /** Never rejects. */
  run(source: string, options: ScriptRunOptions): Promise<ScriptOutcome> {
    if (this.#active) {
      const message = 'another script is already running';
      return Promise.resolve({ ok: false, code: 'RUNNER_BUSY', message, killed: false });
    }
    return new Promise((resolve) => {
      const run = new ScriptRun(this.#options, source, options, (outcome, diagnostics) => {
        this.#active = undefined;
        this.lastDiagnostics = diagnostics;
        resolve(outcome);
      });
      this.#active = run;
      run.start();
    });
  }

  /** Kills the child at once. Returns whether there was a run to end. */
  abort(code = '', message = ''): boolean {
    const run = this.#active;
    run?.fail(code || 'ABORTED', message);
    return run !== undefined;
  }
}
