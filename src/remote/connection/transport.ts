import { type Session, session as sessions } from 'electron';
import { fetchWithoutFollowing } from '../../windows/schemes/fetchWithoutFollowing.ts';

/** The application's own requests to a host, all through the tunnel of its connection. */
export interface Transport {
  /** A redirect comes back as itself. */
  fetch: (url: string, init?: RequestInit) => Promise<Response>;
  /** For the pages that the host's sidecars serve. */
  sidecars: { fetch: (url: string, request: Request) => Promise<Response> };
  close: () => Promise<void>;
}

export const transportPartitionFor = (hostId: string) => `ssh-transport-${hostId}`;
export const sidecarPartitionFor = (hostId: string) => `ssh-sidecars-${hostId}`;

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

/** The two sessions of a host outlive a connection; the next one routes them through its own port. */
export async function openTransport(hostId: string, socksPort: number): Promise<Transport> {
  const [calls, sidecars] = await Promise.all([
    openRoutedSession(transportPartitionFor(hostId), socksPort),
    openRoutedSession(sidecarPartitionFor(hostId), socksPort),
  ]);
  const fetchIn = async (session: Session, url: string, init?: Request | RequestInit) => {
    checkTransportUrl(url);
    const request = init instanceof Request ? init : new Request(url, init);
    return fetchWithoutFollowing(url, request, session);
  };
  return {
    fetch: (url, init) => fetchIn(calls, url, init),
    sidecars: { fetch: (url, request) => fetchIn(sidecars, url, request) },
    close: async () => {
      await Promise.all([calls.closeAllConnections(), sidecars.closeAllConnections()]);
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

/** By its text: no parser may read another host into it. The error leaves out what may be secret. */
function checkTransportUrl(url: string): void {
  const port = /^http:\/\/127\.0\.0\.1:([1-9]\d{0,4})\//.exec(url)?.[1];
  if (isPort(Number(port))) return;
  throw new Error('The SSH transport only fetches http://127.0.0.1:<port>/ URLs.');
}
