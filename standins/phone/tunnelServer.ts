import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import type { IncomingMessage } from 'node:http';
import { createServer, request, type Server } from 'node:https';
import type { AddressInfo } from 'node:net';
import type { Duplex } from 'node:stream';

/** Tells `tunnelRoad.ts` where the server is. */
export const TUNNEL_ENV = 'PHONE_TUNNEL';

type Upgrade = (request: IncomingMessage, socket: Duplex) => void;

/** Plays every tunnel server there is, on a port of this machine. */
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

  /** Whoever connects to this path is handed over. */
  await(path: string, answer: Upgrade): void {
    this.#waiting.set(path, answer);
  }

  /** Node's own request, led here whatever host it names. Certificates are checked as ever. */
  readonly request = ((options: { host: string }) =>
    request({
      ...options,
      host: '127.0.0.1',
      port: (this.#server.address() as AddressInfo).port,
      servername: options.host,
      ca: this.#certificate,
    })) as typeof request;

  /** Leads an application here that is started with it. */
  get environment(): Record<string, string> {
    const { port } = this.#server.address() as AddressInfo;
    return {
      NODE_OPTIONS: `--import ${new URL('./tunnelRoad.ts', import.meta.url)}`,
      [TUNNEL_ENV]: JSON.stringify({ port, ca: this.#certificate }),
    };
  }

  /** Ends only when every client has gone: a socket left open shows. */
  async [Symbol.asyncDispose](): Promise<void> {
    this.#server.close();
    await once(this.#server, 'close');
  }
}

/** A certificate that is its own authority, followed by its key. */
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
