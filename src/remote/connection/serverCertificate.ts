import { once } from 'node:events';
import { connect } from 'node:net';
import { connect as secure } from 'node:tls';

const TIMEOUT_MS = 10_000;

/**
 * The fingerprint of the certificate of the host's server, read through ssh's SOCKS port. `port` is on the
 * host's own loopback. Undefined if the server shows no certificate in time.
 */
export async function serverCertificate(
  socksPort: number,
  port: number,
): Promise<string | undefined> {
  const over = new AbortController();
  const { signal } = over;
  const socket = connect(socksPort, '127.0.0.1');
  const limit = setTimeout(() => socket.destroy(), TIMEOUT_MS);
  socket.on('error', () => {}).on('close', () => over.abort());
  try {
    // SOCKS 5 without authentication, then a connection to 127.0.0.1. ssh answers each before it reads on.
    socket.write(Uint8Array.of(5, 1, 0));
    await once(socket, 'data', { signal });
    socket.write(Uint8Array.of(5, 1, 0, 1, 127, 0, 0, 1, port >> 8, port & 255));
    await once(socket, 'data', { signal });
    const server = secure({ socket, rejectUnauthorized: false });
    // After its certificate, an untrusted host may send anything.
    server.on('error', () => {});
    await once(server, 'secureConnect', { signal });
    return server.getPeerX509Certificate()?.fingerprint256;
  } catch {
    return undefined;
  } finally {
    clearTimeout(limit);
    socket.destroy();
  }
}
