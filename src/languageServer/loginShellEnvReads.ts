import { afterAwake } from '../util/afterAwake.ts';
import { type Environment, loadLoginShellEnv } from './loginShellEnv.ts';
import { LOGIN_SHELL_ENV_WAIT_SEC } from './loginShellPolicy.ts';

interface Read {
  result: Promise<Environment | undefined>;
  done: boolean;
}

interface LoginShellEnvReadsOptions {
  /** Whether a successful read serves all later callers, instead of only the next one. */
  keep: boolean;
  load?: typeof loadLoginShellEnv;
}

/** Shares one read of the login shell's environment among its callers, and limits how long each one waits. */
export class LoginShellEnvReads {
  readonly #keep: boolean;
  readonly #load: typeof loadLoginShellEnv;
  #read?: Read;

  constructor({ keep, load = loadLoginShellEnv }: LoginShellEnvReadsOptions) {
    this.#keep = keep;
    this.#load = load;
  }

  /** Starts a read before the first caller needs it. */
  prefetch(): void {
    this.#read ??= this.#start();
  }

  /** The environment. Empty if the read fails or takes too long. Never rejects. */
  async take(): Promise<Environment> {
    this.#read ??= this.#start();
    const read = this.#read;
    const late = Promise.withResolvers<undefined>();
    const cancelWait = afterAwake(LOGIN_SHELL_ENV_WAIT_SEC * 1000, () => {
      console.warn(
        `No login shell environment within ${LOGIN_SHELL_ENV_WAIT_SEC} s: going on without it, and a later read may use it`,
      );
      late.resolve(undefined);
    });
    const environment = await Promise.race([read.result, late.promise]);
    cancelWait();
    if (!this.#keep && read.done) this.#release(read);
    return environment ?? {};
  }

  #start(): Read {
    const read: Read = { result: this.#load(), done: false };
    read.result = read.result.then((environment) => {
      read.done = true;
      if (!environment) this.#release(read);
      return environment;
    });
    return read;
  }

  #release(read: Read): void {
    if (this.#read === read) this.#read = undefined;
  }
}
