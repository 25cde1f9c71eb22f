import { once } from 'node:events';
import { connect } from 'node:net';
import { connect as secure } from 'node:tls';

const TIMEOUT_MS = 10_000;

/**
 * The fingerprint of the certificate that the host's server shows on a port of the host's own loopback, or
 * nothing if it shows none in time. It is asked for through ssh's SOCKS port.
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
    // SOCKS 5 without a login, then the way to 127.0.0.1: ssh reads the second only after its first answer.
    socket.write(Uint8Array.of(5, 1, 0));
    await once(socket, 'data', { signal });
    socket.write(Uint8Array.of(5, 1, 0, 1, 127, 0, 0, 1, port >> 8, port & 255));
    await once(socket, 'data', { signal });
    const server = secure({ socket, rejectUnauthorized: false });
    // The host may go on with rubbish once its certificate has been read.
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
