import { type Session, session as sessions } from 'electron';
import { fetchWithoutFollowing } from '../../windows/schemes/fetchWithoutFollowing.ts';
import { takeConnection } from '../../windows/schemes/takeConnection.ts';

/** Sends the application's HTTP requests to a host, through the SOCKS port of ssh. */
export interface Transport {
  /** Resolves with a redirect instead of following it. */
  fetch: (url: string, init?: RequestInit) => Promise<Response>;
  /** Passes `plugin://` requests of the host's pages on to the host's sidecars. */
  sidecars: { fetch: (url: string, request: Request) => Promise<Response> };
  /** Aborts all requests, and sends no more. */
  close: () => Promise<void>;
}

/**
 * Chromium repeats a request by itself if its connection breaks and had served another request before. Once ssh
 * has exited, the next owner of its port would get the tokens and cookies. So no connection is used twice.
 */
const ON_ITS_OWN_CONNECTION = { connection: 'close' };

const transportPartitionFor = (hostId: string) => `ssh-transport-${hostId}`;
/** Each sidecar has its own session, since cookies aren't separated by port. */
const sidecarPartitionFor = (hostId: string, sidecar: string) =>
  `ssh-sidecars-${hostId}-${sidecar}`;
/** Sessions for sidecars of one host, which may name new ones without end. Further sidecars share a session. */
const MAX_SIDECAR_SESSIONS = 32;
/** Sidecars with their own session, by host id. They are kept, since Electron never frees a session. */
const namedSidecars = new Map<string, Set<string>>();

function sessionNameOf(hostId: string, sidecar: string): string {
  const named = namedSidecars.get(hostId) ?? new Set();
  namedSidecars.set(hostId, named);
  if (named.size < MAX_SIDECAR_SESSIONS) named.add(sidecar);
  return named.has(sidecar) ? sidecar : '';
}

const isPort = (port: unknown) =>
  Number.isInteger(port) && Number(port) > 0 && Number(port) < 65536;

/** Proxy settings that send all requests through the SOCKS port, including those to loopback addresses. */
export function sshProxyConfig(socksPort: number): Electron.ProxyConfig {
  if (!isPort(socksPort)) throw new Error(`Invalid SOCKS port: ${socksPort}`);
  return {
    mode: 'fixed_servers',
    proxyRules: `socks5://127.0.0.1:${socksPort}`,
    proxyBypassRules: '<-loopback>',
  };
}

/** Must be awaited before the session's next request, which could otherwise use a connection of an old port. */
export async function routeSessionThroughSsh(session: Session, socksPort: number): Promise<void> {
  await session.setProxy(sshProxyConfig(socksPort));
  await session.closeAllConnections();
}

/** Accepts any certificate of 127.0.0.1, which is the host's language server with a self-signed one. */
export function trustLoopbackCertificate(session: Session): void {
  const [ACCEPT, AS_CHROMIUM] = [0, -3];
  session.setCertificateVerifyProc(({ hostname }, callback) =>
    callback(hostname === '127.0.0.1' ? ACCEPT : AS_CHROMIUM),
  );
}

/** Opens the host's sessions, which are the same for each connection, and routes them through this port. */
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
  // `close` must abort requests here, too: a page may still be handing over the body of one that isn't sent yet.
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
  // Chromium would download dictionaries through the host.
  session.setSpellCheckerLanguages([]);
  trustLoopbackCertificate(session);
  await routeSessionThroughSsh(session, socksPort);
  return session;
}

/**
 * Checks the address by its text, as parsers might disagree about its host. `localhost` isn't accepted, since it may
 * mean ::1, where another user of the host can listen on the same port. The error doesn't quote the address, which
 * may hold secrets.
 */
function checkTransportUrl(url: string): void {
  const port = /^http:\/\/127\.0\.0\.1:([1-9]\d{0,4})\//.exec(url)?.[1];
  if (isPort(Number(port))) return;
  throw new Error('The SSH transport only fetches http://127.0.0.1:<port>/ URLs.');
}
