import type { Session } from 'electron';
import { pluginResponse } from '../../windows/schemes/pluginProxy.ts';
import type { Transport } from '../connection/transport.ts';
import type { RemoteSidecarRoutes } from './sidecarRoutes.ts';
import { Slots } from './slots.ts';

const MAX_UPSTREAM = 64;
/** As many as the engine lets one frame have. */
const MAX_PENDING = 1024;
const SIDECAR_ANSWER_TIMEOUT_MS = 60_000;

/** What the pages of a host need of its current connection. */
export interface SidecarConnection {
  /** Only while the connection is ready. */
  readonly sidecarFetch: Transport['sidecars'] | undefined;
  readonly sidecars: Pick<RemoteSidecarRoutes, 'port'>;
}

type GetConnection = () => SidecarConnection | undefined;

/** The sessions of SSH windows whose `plugin://` addresses are served. */
const served = new WeakMap<Session, SidecarProtocol>();

/** Serves the host's sidecars to its windows. A later call only brings another way to the connection. */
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
  /** The engine doesn't hold back requests to such addresses. */
  readonly #slots = new Slots({ max: MAX_UPSTREAM, maxPending: MAX_PENDING });

  constructor(getConnection: GetConnection) {
    this.getConnection = getConnection;
  }

  async answer(request: Request): Promise<Response> {
    const connection = this.getConnection();
    if (!connection?.sidecarFetch) return failure(503);
    // Held until the answer begins: its body may go on for long.
    using slot = await this.#slots.take();
    if (!slot) return failure(503);
    const { host, pathname, search } = new URL(request.url);
    const port = await connection.sidecars.port(host);
    // A connection that has dropped meanwhile knows no sidecars, which isn't their fault.
    const { sidecarFetch } = connection;
    if (this.getConnection() !== connection || !sidecarFetch) return failure(503);
    if (port === undefined) return failure(404);
    // Put together as text: a path may begin with two slashes.
    const target = `http://127.0.0.1:${port}${pathname || '/'}${search}`;
    // Awaited here, as the slot ends with this function.
    return await fetchSidecar(sidecarFetch, target, request);
  }
}

const failure = (status: number) => new Response(null, { status });

async function fetchSidecar(
  sidecars: Transport['sidecars'],
  target: string,
  request: Request,
): Promise<Response> {
  // The engine keeps a request alive that its page has given up.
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

/** A sidecar calls itself `localhost`, and we call it by its number. */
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
