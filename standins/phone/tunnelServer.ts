import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { createServer, request, type Server } from 'node:https';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';

/** Environment variable that gives `tunnelRedirect.ts` the server's port and certificate. */
export const TUNNEL_ENV = 'PHONE_TUNNEL';

type Upgrade = (request: IncomingMessage, socket: Duplex) => void;

/** A stand-in for all tunnel servers, on a port of this computer. */
export class TunnelServer {
  readonly #server: Server;
  readonly #certificate: string;
  readonly #waiting = new Map<string, Upgrade>();

  static async start(): Promise<TunnelServer> {
    const tunnel = new TunnelServer(makeCertificate());
    tunnel.#server.listen(0, '127.0.0.1');
    await once(tunnel.#server, 'listening');
    return tunnel;
  }

  private constructor(certificate: string) {
    this.#certificate = certificate;
    this.#server = createServer({ cert: certificate, key: certificate }, (_, response) => {
      response.writeHead(404).end();
    });
    this.#server.on('upgrade', (upgrade, socket) => {
      const answer = this.#waiting.get(upgrade.url ?? '');
      if (answer) answer(upgrade, socket);
      else socket.end('HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n');
    });
  }

  /** Hands the client that connects to this path over to `answer`. */
  await(path: string, answer: Upgrade): void {
    this.#waiting.set(path, answer);
  }

  /** Node's `https.request`, but always to this server. Certificates are checked as usual. */
  readonly request = ((options: { host: string }) =>
    request({
      ...options,
      host: '127.0.0.1',
      port: (this.#server.address() as AddressInfo).port,
      servername: options.host,
      ca: this.#certificate,
    })) as typeof request;

  /** The environment of an application that is to use this server. */
  get environment(): Record<string, string> {
    const { port } = this.#server.address() as AddressInfo;
    return {
      NODE_OPTIONS: `--import ${new URL('./tunnelRedirect.ts', import.meta.url)}`,
      [TUNNEL_ENV]: JSON.stringify({ port, ca: this.#certificate }),
    };
  }

  /** Waits until all clients have disconnected, so a test can't miss a socket that was left open. */
  async [Symbol.asyncDispose](): Promise<void> {
    this.#server.close();
    await once(this.#server, 'close');
  }
}

/** A self-signed certificate, followed by its private key. */
function makeCertificate(): string {
  const names = 'subjectAltName=DNS:cable.ua5v.com,DNS:cable.auth.com';
  return execFileSync(
    'openssl',
    [
      ...['req', '-x509', '-newkey', 'ec', '-pkeyopt', 'ec_paramgen_curve:prime256v1', '-nodes'],
      ...['-days', '2', '-subj', '/CN=Stand-in tunnel server', '-addext', names],
      ...['-keyout', '-', '-out', '-'],
    ],
    { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] },
  );
}
