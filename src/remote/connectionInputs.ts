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

/** Looks up the login shell's environment and the server's release, once for all connects. */
export class ConnectionInputs {
  readonly #app: Pick<ConnectionInputsOptions, 'appVersion' | 'isForemark'>;
  readonly #fetch: NonNullable<ConnectionInputsOptions['fetch']>;
  readonly #loginEnv = new LoginShellEnvReads({ keep: true });
  #artifacts?: Promise<ArtifactsLookup>;

  /** By default, releases are looked up through the system's proxy. */
  constructor({ fetch = net.fetch, ...app }: ConnectionInputsOptions) {
    this.#app = app;
    this.#fetch = fetch;
  }

  /** The login shell's environment. ssh needs its PATH and agent, which a desktop launcher doesn't set. */
  loginShellEnv(): Promise<Environment> {
    return this.#loginEnv.take();
  }

  /** The server to install on a host. If `attachOnly`, its download address isn't looked up. */
  async serverFor(attachOnly: boolean): Promise<ArtifactsLookup> {
    const { appVersion } = this.#app;
    if (attachOnly) {
      return { artifacts: serverArtifactsWithoutLookup({ appVersion, env: process.env }) };
    }
    this.#artifacts ??= this.#lookUp();
    return this.#artifacts;
  }

  /** Looks up the server's release. After a failure the next connect tries again. */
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
