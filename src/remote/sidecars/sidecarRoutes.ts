import { setTimeout as sleep } from 'node:timers/promises';
import { isRecord } from '../../util/isRecord.ts';
import type { TunnelledServer } from '../connection/tunnelledServer.ts';
import { errorMessage } from '../errors/remoteError.ts';

const SIDECAR_LIST_TIMEOUT_MS = 5000;
/** Bytes in a list of sidecars. The host isn't trusted, and its pages can cause any number of lists. */
const MAX_LIST_BYTES = 2 ** 20;
const MAX_SIDECARS = 1000;
/** Time between the beginnings of two lists. */
const LIST_PAUSE_MS = 500;
const LOOPBACK_HOSTNAMES: readonly string[] = ['localhost', '127.0.0.1'];

/** The ports of a host's sidecars, as the host's language server lists them. */
export class RemoteSidecarRoutes {
  readonly #server: () => TunnelledServer | undefined;
  /** Ports of the sidecars by the authority of their `plugin://` addresses. */
  #routes: ReadonlyMap<string, number> = new Map();
  /** The last list that was requested. Lists are loaded one by one, so that an old one never replaces a new one. */
  #listed: Promise<string | undefined> = Promise.resolve(undefined);
  #isQueued = false;
  /** Resolves when the next list may be loaded. */
  #pause: Promise<unknown> = Promise.resolve();

  /** `server` returns undefined unless the connection is ready. */
  constructor(server: () => TunnelledServer | undefined) {
    this.#server = server;
  }

  /**
   * Loads a new list. Calls made before that begins share it. Resolves with the reason if loading
   * fails; the old list stays then.
   */
  refresh(): Promise<string | undefined> {
    if (!this.#isQueued) {
      this.#isQueued = true;
      this.#listed = Promise.all([this.#listed, this.#pause]).then(() => {
        this.#isQueued = false;
        this.#pause = sleep(LIST_PAUSE_MS, undefined, { ref: false });
        return this.#list();
      });
    }
    return this.#listed;
  }

  /** The sidecar's port on the host. An unknown one may have just started, so a new list is loaded first. */
  async port(authority: string): Promise<number | undefined> {
    // Pages announce their sidecars, which loads a new list, right before they request them.
    await this.#listed;
    if (!this.#routes.has(authority)) await this.refresh();
    return this.#routes.get(authority);
  }

  async #list(): Promise<string | undefined> {
    const server = this.#server();
    if (!server) return 'not connected';
    try {
      const options = { timeoutMs: SIDECAR_LIST_TIMEOUT_MS, maxBytes: MAX_LIST_BYTES };
      const { status, body } = await server.call('GetSidecars', {}, options);
      if (status !== 200) return `GetSidecars answered HTTP ${status}`;
      if (body === undefined) return 'GetSidecars answered no JSON';
      this.#routes = sidecarRoutesOf(body);
      return undefined;
    } catch (error) {
      return errorMessage(error);
    }
  }
}

export function sidecarRoutesOf(body: unknown): Map<string, number> {
  const routes = new Map<string, number>();
  const sidecars = isRecord(body) && Array.isArray(body.sidecars) ? body.sidecars : [];
  for (const { sidecarId, webPort, baseUrl } of sidecars.slice(0, MAX_SIDECARS).filter(isRecord)) {
    if (typeof sidecarId !== 'string' || typeof webPort !== 'number') continue;
    const port = typeof baseUrl === 'string' ? loopbackPortOf(baseUrl) : undefined;
    if (sidecarId && webPort && port) routes.set(sidecarAuthority(sidecarId, webPort), port);
  }
  return routes;
}

/** The authority of a sidecar's `plugin://` addresses. The Hub page builds it in the same way. */
const sidecarAuthority = (id: string, webPort: number) =>
  `${id.replaceAll('/', '--')}-${webPort}`.toLowerCase();

function loopbackPortOf(baseUrl: string): number | undefined {
  const url = URL.parse(baseUrl);
  if (url?.protocol !== 'http:' || !LOOPBACK_HOSTNAMES.includes(url.hostname)) return undefined;
  if (url.username || url.password || url.pathname !== '/') return undefined;
  return Number(url.port) || undefined;
}
