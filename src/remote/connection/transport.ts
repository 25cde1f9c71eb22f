import { type Session, session as sessions } from 'electron';
import { fetchWithoutFollowing } from '../../windows/schemes/fetchWithoutFollowing.ts';
import { takeConnection } from '../../windows/schemes/takeConnection.ts';

/** The application's own requests to a host, all through the tunnel of its connection. */
export interface Transport {
  /** A redirect comes back as itself. */
  fetch: (url: string, init?: RequestInit) => Promise<Response>;
  /** For the pages that the host's sidecars serve, given the `plugin://` request of such a page. */
  sidecars: { fetch: (url: string, request: Request) => Promise<Response> };
  /** Breaks off all requests under way, and sends no other. */
  close: () => Promise<void>;
}

/**
 * The engine repeats a request by itself if its connection ends and had served another one before. Once ssh has
 * ended, that would hand tokens and cookies to the next owner of its port: so each request has a connection to
 * itself.
 */
const ON_ITS_OWN_CONNECTION = { connection: 'close' };

const transportPartitionFor = (hostId: string) => `ssh-transport-${hostId}`;
/** Cookies know no ports: in one session each sidecar would get, and replace, those of all others. */
const sidecarPartitionFor = (hostId: string, sidecar: string) =>
  `ssh-sidecars-${hostId}-${sidecar}`;
/** A host says how many sidecars it has, and others after each reconnect. Those beyond share one. */
const MAX_SIDECAR_SESSIONS = 32;
/** Those with a session of their own, by host: the engine never gives one up. */
const namedSidecars = new Map<string, Set<string>>();

function sessionNameOf(hostId: string, sidecar: string): string {
  const named = namedSidecars.get(hostId) ?? new Set();
  namedSidecars.set(hostId, named);
  if (named.size < MAX_SIDECAR_SESSIONS) named.add(sidecar);
  return named.has(sidecar) ? sidecar : '';
}

const isPort = (port: unknown) =>
  Number.isInteger(port) && Number(port) > 0 && Number(port) < 65536;

/** Sends everything through the SOCKS port, also what would stay on this computer. */
export function sshProxyConfig(socksPort: number): Electron.ProxyConfig {
  if (!isPort(socksPort)) throw new Error(`Invalid SOCKS port: ${socksPort}`);
  return {
    mode: 'fixed_servers',
    proxyRules: `socks5://127.0.0.1:${socksPort}`,
    proxyBypassRules: '<-loopback>',
  };
}

/** To be awaited before the session's next request, or that may use a connection of an old port. */
export async function routeSessionThroughSsh(session: Session, socksPort: number): Promise<void> {
  await session.setProxy(sshProxyConfig(socksPort));
  await session.closeAllConnections();
}

/** At the far end of the tunnel 127.0.0.1 is the host's language server, which signs for itself. */
export function trustLoopbackCertificate(session: Session): void {
  const [ACCEPT, AS_THE_ENGINE] = [0, -3];
  session.setCertificateVerifyProc(({ hostname }, callback) =>
    callback(hostname === '127.0.0.1' ? ACCEPT : AS_THE_ENGINE),
  );
}

/** A host's sessions outlive a connection; the next one routes them through its own port. */
export async function openTransport(hostId: string, socksPort: number): Promise<Transport> {
  const calls = await openRoutedSession(transportPartitionFor(hostId), socksPort);
  const sidecars = new Map<string, Promise<Session>>();
  const sidecarSession = (authority: string) => {
    const name = sessionNameOf(hostId, authority);
    const session =
      sidecars.get(name) ?? openRoutedSession(sidecarPartitionFor(hostId, name), socksPort);
    sidecars.set(name, session);
    return session;
  };
  const closing = new AbortController();
  // A page may take its time to hand over the body, and the request only then goes on its way.
  const send = (url: string, request: Request, session: Session, ...signals: AbortSignal[]) =>
    fetchWithoutFollowing(url, request, session, ON_ITS_OWN_CONNECTION, closing.signal, ...signals);
  return {
    fetch: async (url, init) => {
      checkTransportUrl(url);
      return send(url, new Request(url, init), calls);
    },
    sidecars: {
      fetch: async (url, request) => {
        checkTransportUrl(url);
        const { host } = new URL(request.url);
        const session = await sidecarSession(host);
        const server = `${hostId} ${host} ${new URL(url).port}`;
        using connection = takeConnection(server, request.method);
        return await send(url, request, session, connection.signal);
      },
    },
    close: async () => {
      closing.abort();
      const opened = await Promise.all(sidecars.values());
      await Promise.all([calls, ...opened].map((session) => session.closeAllConnections()));
    },
  };
}

async function openRoutedSession(partition: string, socksPort: number): Promise<Session> {
  const session = sessions.fromPartition(partition);
  // A dictionary would be downloaded through the proxy.
  session.setSpellCheckerLanguages([]);
  trustLoopbackCertificate(session);
  await routeSessionThroughSsh(session, socksPort);
  return session;
}

/**
 * By its text: no parser may read another host into it. Not `localhost` either, which may be ::1 first: there
 * other users of the host can listen on the same port. The error leaves out what may be secret.
 */
function checkTransportUrl(url: string): void {
  const port = /^http:\/\/127\.0\.0\.1:([1-9]\d{0,4})\//.exec(url)?.[1];
  if (isPort(Number(port))) return;
  throw new Error('The SSH transport only fetches http://127.0.0.1:<port>/ URLs.');
}
