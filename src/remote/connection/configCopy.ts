import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { makePrivateDir } from '../privateDir.ts';
import { readSshConfigFile } from '../sshConfig/chosenFile.ts';

/** Paths that need no quotes: ssh puts the path of its configuration unquoted into the command for a jump host. */
const PLAIN_PATH = /^[\w./+@=:,-]+$/;

interface ConfigCopyOptions {
  /** The file that the user chose, if any. */
  configFile?: string;
  userDataDir: string;
}

/** Gives ssh a private copy of the user's configuration: exactly the bytes that were checked. */
export class ConfigCopy {
  readonly #configFile?: string;
  readonly #userDataDir: string;
  #directory?: string;
  #path?: string;
  #copying: Promise<unknown> = Promise.resolve();

  constructor({ configFile, userDataDir }: ConfigCopyOptions) {
    this.#configFile = configFile;
    this.#userDataDir = userDataDir;
  }

  /** The configuration file for ssh's `-F` option. No copy is written after an abort. */
  async configFileArg(signal: AbortSignal): Promise<string | undefined> {
    if (this.#configFile === undefined || process.platform === 'win32') return this.#configFile;
    // `removeConfigCopy` doesn't wait for this read, which may hang. So no copy may be written after an abort.
    const bytes = await readSshConfigFile(this.#configFile);
    signal.throwIfAborted();
    const copying = this.#writeConfigCopy(bytes);
    this.#copying = copying.catch(() => {});
    return copying;
  }

  /** Replaces the copy's path in a text of ssh by that of the user's file. */
  withUserPaths(text: string): string {
    const file = this.#configFile;
    if (!this.#path || !file) return text;
    // A function, since "$" is special in a replacement text.
    return text.replaceAll(this.#path, () => file);
  }

  /** Deletes the copy, also one that is still being written. */
  async removeConfigCopy(): Promise<void> {
    await this.#copying;
    if (!this.#directory) return;
    await rm(this.#directory, { recursive: true, force: true }).catch(() => {});
  }

  async #writeConfigCopy(bytes: Buffer): Promise<string> {
    const pathIn = (directory: string) => join(directory, 'config');
    this.#directory ??= await makePrivateDir(
      this.#userDataDir,
      'give ssh the SSH config file',
      (directory) => (PLAIN_PATH.test(pathIn(directory)) ? undefined : "ssh can't take its path"),
    );
    const path = pathIn(this.#directory);
    await writeFile(path, bytes, { mode: 0o600 });
    this.#path = path;
    return path;
  }
}
