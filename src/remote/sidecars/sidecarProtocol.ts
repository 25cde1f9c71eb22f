import type { Session } from 'electron';
import { pluginResponse } from '../../windows/schemes/pluginProxy.ts';
import type { Transport } from '../connection/transport.ts';
import type { RemoteSidecarRoutes } from './sidecarRoutes.ts';
import { Slots } from './slots.ts';

/** Requests that are sent to a host at the same time. Further ones wait. */
const MAX_UPSTREAM = 64;
/** Requests of a host's pages that may be open together. Chromium allows a frame as many. */
const MAX_PENDING = 1024;
const SIDECAR_ANSWER_TIMEOUT_MS = 60_000;

/** The part of a host's connection that its plug-ins' pages need. */
export interface SidecarConnection {
  /** Undefined unless the connection is ready. */
  readonly sidecarFetch: Transport['sidecars'] | undefined;
  readonly sidecars: Pick<RemoteSidecarRoutes, 'port'>;
}

type GetConnection = () => SidecarConnection | undefined;

/** The `plugin://` handlers of SSH windows' sessions. */
const served = new WeakMap<Session, SidecarProtocol>();

/** Serves `plugin://` addresses in a host's windows. A second call for a session only replaces `getConnection`. */
export function installRemoteSidecarProtocol(session: Session, getConnection: GetConnection): void {
  const known = served.get(session);
  if (known) {
    known.getConnection = getConnection;
    return;
  }
  if (!session.protocol?.handle) throw new Error('Cannot serve plugin:// on an SSH session');
  const sidecars = new SidecarProtocol(getConnection);
  session.protocol.handle('plugin', (request) => sidecars.answer(request));
  served.set(session, sidecars);
}

class SidecarProtocol {
  getConnection: GetConnection;
  /** Chromium doesn't limit requests to custom schemes. */
  readonly #slots = new Slots({ max: MAX_UPSTREAM, maxPending: MAX_PENDING });

  constructor(getConnection: GetConnection) {
    this.getConnection = getConnection;
  }

  async answer(request: Request): Promise<Response> {
    const connection = this.getConnection();
    if (!connection?.sidecarFetch) return failure(503);
    // The slot is held only until the answer begins, as a body may be streamed for long.
    using slot = await this.#slots.take();
    if (!slot) return failure(503);
    const { host, pathname, search } = new URL(request.url);
    const port = await connection.sidecars.port(host);
    // A lost connection knows no sidecars, so a missing port must not become a 404.
    const { sidecarFetch } = connection;
    if (this.getConnection() !== connection || !sidecarFetch) return failure(503);
    if (port === undefined) return failure(404);
    // Concatenated, since a URL parser would read a path that begins with two slashes as a host.
    const target = `http://127.0.0.1:${port}${pathname || '/'}${search}`;
    // Without this await the slot would be released at once.
    return await fetchSidecar(sidecarFetch, target, request);
  }
}

const failure = (status: number) => new Response(null, { status });

async function fetchSidecar(
  sidecars: Transport['sidecars'],
  target: string,
  request: Request,
): Promise<Response> {
  // Electron doesn't abort requests of pages that have gone, so only this timeout ends them.
  const late = new AbortController();
  const timer = setTimeout(() => late.abort(), SIDECAR_ANSWER_TIMEOUT_MS);
  try {
    const signal = AbortSignal.any([request.signal, late.signal]);
    const response = await sidecars.fetch(target, new Request(request, { signal }));
    return pluginResponse(asAsked(response, target), target, request.url);
  } catch {
    return failure(late.signal.aborted ? 504 : 502);
  } finally {
    clearTimeout(timer);
  }
}

/** Replaces `localhost` in a redirect, as sidecars call themselves, by the address of the request. */
function asAsked(response: Response, target: string): Response {
  const location = response.headers.get('location');
  const isRedirect = response.status >= 300 && response.status <= 399;
  const url = isRedirect && location !== null ? URL.parse(location, target) : null;
  if (url?.hostname !== 'localhost') return response;
  url.hostname = new URL(target).hostname;
  const headers = new Headers(response.headers);
  headers.set('location', url.href);
  return new Response(response.body, { status: response.status, headers });
}
