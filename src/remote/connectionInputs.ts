import { net } from 'electron';
import { resolveStableArtifactDir } from '../languageServer/artifacts.ts';
import type { Environment } from '../languageServer/loginShellEnv.ts';
import { LoginShellEnvReads } from '../languageServer/loginShellEnvReads.ts';
import {
  type ArtifactsLookup,
  resolveRemoteServerArtifacts,
  serverArtifactsWithoutLookup,
} from './bootstrap/serverArtifacts.ts';

const RELEASE_LOOKUP_TIMEOUT_MS = 10_000;

interface ConnectionInputsOptions {
  appVersion: string;
  isForemark: boolean;
  fetch?: (url: string, init: RequestInit) => Promise<Response>;
}

/** What connects need of this computer, each looked up once for all of them. */
export class ConnectionInputs {
  readonly #app: Pick<ConnectionInputsOptions, 'appVersion' | 'isForemark'>;
  readonly #fetch: NonNullable<ConnectionInputsOptions['fetch']>;
  readonly #loginEnv = new LoginShellEnvReads({ keep: true });
  #artifacts?: Promise<ArtifactsLookup>;

  /** By default releases are looked up in the way that the system reaches the network. */
  constructor({ fetch = net.fetch, ...app }: ConnectionInputsOptions) {
    this.#app = app;
    this.#fetch = fetch;
  }

  /** ssh needs the login shell's PATH and agent also when the application came from the desktop. */
  loginShellEnv(): Promise<Environment> {
    return this.#loginEnv.take();
  }

  /** The server for a host. Who only attaches installs none, and needs no address for it. */
  async serverFor(attachOnly: boolean): Promise<ArtifactsLookup> {
    const { appVersion } = this.#app;
    if (attachOnly) {
      return { artifacts: serverArtifactsWithoutLookup({ appVersion, env: process.env }) };
    }
    this.#artifacts ??= this.#lookUp();
    return this.#artifacts;
  }

  /** Kept once it has found the build; after a failure the next connect looks again. */
  async #lookUp(): Promise<ArtifactsLookup> {
    let found = false;
    const get = (url: string) =>
      this.#fetch(url, { signal: AbortSignal.timeout(RELEASE_LOOKUP_TIMEOUT_MS) });
    try {
      const lookup = await resolveRemoteServerArtifacts({
        ...this.#app,
        env: process.env,
        resolveStableDir: (version) => resolveStableArtifactDir(version, get),
      });
      found = !lookup.resolutionError;
      return lookup;
    } finally {
      if (!found) this.#artifacts = undefined;
    }
  }
}
