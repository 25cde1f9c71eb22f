import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { connect, createServer, isIP, type Server, type Socket } from 'node:net';
import type { Protocol } from 'devtools-protocol';

type ErrorReason = Protocol.Network.ErrorReason;

export interface Address {
  host: string;
  port: number;
}

export interface Proxy extends Address {
  kind: 'socks' | 'http';
}

/** Decides whether a WebSocket may connect. Its handshake is unknown if the connection is encrypted. */
type SocketJudge = (address: Address, handshake: string | undefined) => Promise<boolean>;

/**
 * End of the host names of the shell's own server, to which no proxy leads. It differs in each run, so that no page can
 * get past its session's proxy. Chromium sends `Sec-Fetch` headers without encryption only to `.localhost`.
 */
export const OWN_HOSTS = `.${randomUUID()}.localhost`;

const VERSION = 5;
const CONNECT = 1;
const ADDRESS_TYPES = { ipv4: 1, name: 3, ipv6: 4 };
const NO_ADDRESS = [0, ADDRESS_TYPES.ipv4, 0, 0, 0, 0, 0, 0];
const SUCCEEDED = Buffer.from([VERSION, 0, ...NO_ADDRESS]);
const UNREACHABLE = Buffer.from([VERSION, 4, ...NO_ADDRESS]);
const MAX_HEAD_BYTES = 256 * 1024;
/** TLS extension that offers HTTP/1.1 alone. Only WebSockets send it, all other requests offer HTTP/2 as well. */
const ONLY_HTTP1 = '\0\x09\x08http/1.1';

const REASONS: Record<string, ErrorReason> = {
  ECONNREFUSED: 'ConnectionRefused',
  ECONNRESET: 'ConnectionReset',
  ENOTFOUND: 'NameNotResolved',
  EAI_AGAIN: 'NameNotResolved',
  ENETUNREACH: 'InternetDisconnected',
  EHOSTUNREACH: 'AddressUnreachable',
  ETIMEDOUT: 'TimedOut',
};

/**
 * A SOCKS server for the connections of one browser context. Chromium can't change a context's proxy later, nor close
 * its connections. Host names that end in `.localhost` or `.test` lead to this computer.
 */
export class Forwarder {
  /** Returns the proxy for an address, or nothing for a direct connection. */
  proxyFor: (address: Address) => Proxy | undefined = () => undefined;
  judgeSocket: SocketJudge | undefined;
  #server: Server = createServer((client) => {
    this.#keep(client);
    // The client has closed the connection, or doesn't speak SOCKS.
    this.#serve(client).catch(() => client.destroy());
  });
  #sockets = new Set<Socket>();
  #failures = new Map<string, ErrorReason>();

  async listen(): Promise<number> {
    await new Promise<void>((resolve) => this.#server.listen(0, '127.0.0.1', resolve));
    this.#server.unref();
    return (this.#server.address() as AddressInfo).port;
  }

  closeAllConnections(): void {
    for (const socket of this.#sockets) socket.destroy();
  }

  /** Why the last connection to a server failed. Chromium only learns that its proxy had no success. */
  whyUnreachable(url: string): ErrorReason | undefined {
    const { hostname, port, protocol } = new URL(url);
    const host = hostname.replace(/^\[|\]$/g, '');
    return this.#failures.get(`${host}:${port || (protocol === 'https:' ? 443 : 80)}`);
  }

  /** Opens a connection through the session's proxy. */
  async connect(address: Address): Promise<Socket> {
    const proxy = address.host.endsWith(OWN_HOSTS) ? undefined : this.proxyFor(address);
    const { host, port } = proxy ?? address;
    const socket = connect({ host: toKnownHost(host), port });
    this.#keep(socket);
    try {
      await once(socket, 'connect');
      if (proxy)
        await (proxy.kind === 'http' ? connectThroughHttp : connectThroughSocks)(socket, address);
      return socket;
    } catch (error) {
      socket.destroy();
      throw error;
    }
  }

  #keep(socket: Socket): void {
    this.#sockets.add(socket);
    socket.setNoDelay(true);
    socket.on('error', () => {}).on('close', () => this.#sockets.delete(socket));
  }

  async #serve(client: Socket): Promise<void> {
    const [version, methods = 0] = await readBytes(client, 2);
    if (version !== VERSION) throw new Error('Not a SOCKS greeting');
    await readBytes(client, methods);
    client.write(Buffer.from([VERSION, 0]));
    const address = await readTarget(client);
    const endpoint = `${address.host}:${address.port}`;
    this.#failures.delete(endpoint);
    const upstream = await this.connect(address).catch((error: NodeJS.ErrnoException) => {
      this.#failures.set(endpoint, REASONS[error.code ?? ''] ?? 'ConnectionFailed');
      return undefined;
    });
    // Without reading on, the socket would never notice that the client has closed it.
    if (!upstream) return void client.resume().end(UNREACHABLE);
    const closeBoth = () => {
      client.destroy();
      upstream.destroy();
    };
    client.on('close', closeBoth);
    // The client may still have to read the end of a long answer.
    upstream.on('close', () => client.destroySoon());
    if (client.destroyed) return closeBoth();
    client.write(SUCCEEDED);
    upstream.pipe(client);
    if (this.judgeSocket && !(await this.#isAllowed(client, address, this.judgeSocket)))
      return closeBoth();
    client.pipe(upstream);
  }

  /**
   * Checks whether the connection is for a WebSocket, and if so whether it is allowed. What it reads stays in the
   * socket.
   */
  async #isAllowed(client: Socket, address: Address, judge: SocketJudge): Promise<boolean> {
    const head = await peekHead(client);
    const text = head.toString('latin1');
    if (text.startsWith('GET '))
      return !/^upgrade: *websocket/im.test(text) || judge(address, text);
    return !text.includes(ONLY_HTTP1) || judge(address, undefined);
  }
}

/** Replaces names of this computer that its system may not know. A server on `localhost` may have an IPv6 address. */
function toKnownHost(host: string): string {
  if (host.endsWith('.test') || host.endsWith(OWN_HOSTS)) return '127.0.0.1';
  return host.endsWith('.localhost') ? 'localhost' : host;
}

/** Reads exactly this number of bytes. */
async function readBytes(socket: Socket, length: number): Promise<Buffer> {
  let bytes = Buffer.alloc(0);
  while (bytes.length < length) bytes = Buffer.concat([bytes, await nextChunk(socket)]);
  if (bytes.length > length) socket.unshift(bytes.subarray(length));
  return bytes.subarray(0, length);
}

/** Reads the next chunk, then pauses the socket, so that no data is lost between two readers. */
function nextChunk(socket: Socket): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const settle = (chunk?: Buffer | boolean) => {
      socket.off('data', settle).off('close', settle);
      socket.pause();
      if (chunk instanceof Buffer) resolve(chunk);
      else reject(new Error('The connection was closed'));
    };
    if (socket.destroyed) return settle();
    socket.on('data', settle).on('close', settle).resume();
  });
}

async function readTarget(client: Socket): Promise<Address> {
  const [version, command, , kind] = await readBytes(client, 4);
  if (version !== VERSION || command !== CONNECT) throw new Error('Not a SOCKS request');
  return { host: await readHost(client, kind), port: (await readBytes(client, 2)).readUInt16BE() };
}

async function readHost(client: Socket, kind: number | undefined): Promise<string> {
  if (kind === ADDRESS_TYPES.ipv4) return (await readBytes(client, 4)).join('.');
  if (kind === ADDRESS_TYPES.name) {
    const [length = 0] = await readBytes(client, 1);
    return (await readBytes(client, length)).toString('latin1');
  }
  const bytes = await readBytes(client, 16);
  return Array.from({ length: 8 }, (_, i) => bytes.readUInt16BE(2 * i).toString(16)).join(':');
}

/** Reads the head of an HTTP request or a whole TLS greeting, and puts it back into the socket. */
async function peekHead(client: Socket): Promise<Buffer> {
  let head = await nextChunk(client);
  while (!isWholeHead(head) && head.length < MAX_HEAD_BYTES) {
    head = Buffer.concat([head, await nextChunk(client)]);
  }
  client.unshift(head);
  return head;
}

const TLS_HANDSHAKE = 22;

function isWholeHead(head: Buffer): boolean {
  if (head[0] === TLS_HANDSHAKE) return head.length >= 5 && head.length >= 5 + head.readUInt16BE(3);
  return head.includes('\r\n\r\n') || !'GET '.startsWith(head.toString('latin1', 0, 4));
}

async function connectThroughSocks(socket: Socket, { host, port }: Address): Promise<void> {
  socket.write(Buffer.from([VERSION, 1, 0]));
  const [version, method] = await readBytes(socket, 2);
  if (version !== VERSION || method !== 0)
    throw new Error('The proxy accepts no connection without a sign-in');
  // The name is sent unresolved, as only the proxy may know its address.
  const name = Buffer.from(host, 'latin1');
  const request = [
    VERSION,
    CONNECT,
    0,
    ADDRESS_TYPES.name,
    name.length,
    ...name,
    port >> 8,
    port & 255,
  ];
  socket.write(Buffer.from(request));
  const [, reply, , kind] = await readBytes(socket, 4);
  await readHost(socket, kind);
  await readBytes(socket, 2);
  if (reply !== 0) throw new Error(`The proxy couldn't connect: SOCKS reply ${reply}`);
}

async function connectThroughHttp(socket: Socket, { host, port }: Address): Promise<void> {
  const target = `${isIP(host) === 6 ? `[${host}]` : host}:${port}`;
  socket.write(`CONNECT ${target} HTTP/1.1\r\nHost: ${target}\r\n\r\n`);
  let head = '';
  while (!head.endsWith('\r\n\r\n')) {
    head += (await readBytes(socket, 1)).toString('latin1');
    if (head.length > MAX_HEAD_BYTES) throw new Error("The proxy's answer is too long");
  }
  if (!/^HTTP\/1\.\d 2/.test(head)) throw new Error(`The proxy refuses: ${head.split('\r\n')[0]}`);
}
