import type { AddressInfo } from 'node:net';
import { connect, createServer, type Server, type Socket } from 'node:net';

const VERSION = 5;
const CONNECT = 1;
const ADDRESS = { ipv4: 1, name: 3, ipv6: 4 };
const SUCCEEDED = Buffer.from([VERSION, 0, 0, ADDRESS.ipv4, 0, 0, 0, 0, 0, 0]);
const UNREACHABLE = Buffer.from([VERSION, 4, 0, ADDRESS.ipv4, 0, 0, 0, 0, 0, 0]);

/**
 * The way of one browsing session to the network: a SOCKS server of our own, because Chromium lets
 * nobody close a session's connections. Host names that end in `.test` lead to this machine.
 */
export class Forwarder {
  #server: Server = createServer((client) => this.#serve(client));
  #sockets = new Set<Socket>();

  async listen(): Promise<number> {
    await new Promise<void>((resolve) => this.#server.listen(0, '127.0.0.1', resolve));
    this.#server.unref();
    return (this.#server.address() as AddressInfo).port;
  }

  closeAllConnections(): void {
    for (const socket of this.#sockets) socket.destroy();
  }

  #serve(client: Socket): void {
    this.#sockets.add(client);
    client.on('error', () => {}).on('close', () => this.#sockets.delete(client));
    client.setNoDelay(true);
    client.once('data', () => {
      client.write(Buffer.from([VERSION, 0]));
      client.once('data', (request) => this.#connect(client, request));
    });
  }

  #connect(client: Socket, request: Buffer): void {
    const target = parseTarget(request);
    if (!target) return void client.destroy();
    client.pause();
    const upstream = connect({ ...target, noDelay: true });
    const refuse = () => client.end(UNREACHABLE);
    upstream.once('error', refuse);
    upstream.once('connect', () => {
      upstream.off('error', refuse).on('error', () => client.destroy());
      upstream.on('close', () => client.destroy());
      client.write(SUCCEEDED);
      client.pipe(upstream).pipe(client);
    });
    client.on('close', () => upstream.destroy());
  }
}

function parseTarget(request: Buffer): { host: string; port: number } | undefined {
  const [version, command, , type, length = 0] = request;
  if (version !== VERSION || command !== CONNECT) return undefined;
  const port = request.readUInt16BE(request.length - 2);
  const name = request.toString('latin1', 5, 5 + length);
  if (type === ADDRESS.name) return { host: name.endsWith('.test') ? '127.0.0.1' : name, port };
  if (type === ADDRESS.ipv4) return { host: request.subarray(4, 8).join('.'), port };
  const groups = Array.from({ length: 8 }, (_, i) => request.readUInt16BE(4 + 2 * i).toString(16));
  return { host: groups.join(':'), port };
}
