/*
 * Makes Node's HTTP client usable as a `Transport` whose connections go through a SOCKS port on
 * 127.0.0.1. Both ways to fetch share one `Forwarder`: it opens the sockets, `request` speaks HTTP
 * over them, and the answer comes back as a web `Response`. `close` ends the connections of that
 * forwarder.
 */
import { request } from 'node:http';
import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import { Forwarder } from '../shell/testing/index.ts';
import type { Transport } from '../src/remote/connection/transport.ts';

/** A transport through a SOCKS port that needs no Chromium. */
export function tunnelTransport(port: number): Transport {
  const forwarder = new Forwarder();
  forwarder.proxyFor = () => ({ kind: 'socks', host: '127.0.0.1', port });

  const fetch: Transport['fetch'] = (url, { method, headers, body, signal } = {}) =>
    new Promise((resolve, reject) => {
      const { hostname, port } = new URL(url);
      const outgoing = request(url, {
        method,
        headers: Object.fromEntries(new Headers(headers)),
        signal: signal ?? undefined,
        // Returning undefined tells Node to wait for the callback, since the way through the proxy
        // takes time to open.
        createConnection: (_options, connected) => {
          forwarder.connect({ host: hostname, port: Number(port) }).then(
            (socket) => connected(null, socket.resume()),
            (error) => connected(error, null!),
          );
          return undefined;
        },
      });
      outgoing.on('error', reject);
      outgoing.on('response', (incoming) => {
        const status = incoming.statusCode ?? 0;
        const stream = Readable.toWeb(incoming) as ReadableStream<Uint8Array>;
        const headers = incoming.headers as Record<string, string>;
        // The `Response` constructor throws if a body comes with status 204, so the stream is left
        // out there.
        resolve(new Response(status === 204 ? null : stream, { status, headers }));
      });
      outgoing.end(body);
    });
  return {
    fetch,
    sidecars: {
      fetch: async (url, request) => {
        const { method, headers, signal } = request;
        // `outgoing.end` takes no stream, so the request's body is read whole first.
        return fetch(url, { method, headers, signal, body: await request.text() });
      },
    },
    close: async () => forwarder.closeAllConnections(),
  };
}
