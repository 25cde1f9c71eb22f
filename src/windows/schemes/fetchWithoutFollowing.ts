import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import { net, type Session } from 'electron';

const NULL_BODY_STATUSES: readonly number[] = [101, 204, 205, 304];

/** Connection matters of the original request. The engine fails a request that sets one of them. */
const UNCOPYABLE_HEADERS =
  /^(connection|content-length|cookie2|host|keep-alive|proxy-.*|te|trailer|transfer-encoding|upgrade)$/;

/** Sends a request on to another address. A redirect comes back as itself. */
export function fetchWithoutFollowing(
  url: string,
  request: Request,
  session?: Session,
): Promise<Response> {
  const { method, signal } = request;
  return new Promise((resolve, reject) => {
    signal.throwIfAborted();
    const origin = request.headers.get('origin');
    const outgoing = net.request({
      url,
      method,
      session,
      redirect: 'manual',
      ...(origin ? { origin, credentials: 'same-origin' } : { credentials: 'include' }),
    });
    for (const [name, value] of request.headers) {
      if (!UNCOPYABLE_HEADERS.test(name)) outgoing.setHeader(name, value);
    }

    const fail = (error: unknown) => {
      outgoing.abort();
      reject(error);
    };
    const abort = () => fail(signal.reason);
    signal.addEventListener('abort', abort);
    const answer = (create: () => Response) => {
      signal.removeEventListener('abort', abort);
      try {
        resolve(create());
      } catch (error) {
        // Servers send statuses and header values that no answer can carry.
        fail(error);
      }
    };

    outgoing.on('error', reject);
    // Not followed inside its event, the redirect ends the request.
    outgoing.on('redirect', (status, _method, location, values) => {
      answer(() => {
        const headers = toHeaders(values);
        headers.set('location', location);
        return new Response(null, { status, headers });
      });
    });
    outgoing.on('response', (incoming) => {
      const { statusCode: status, statusMessage: statusText } = incoming;
      // Typed as a mere emitter.
      const stream = incoming as unknown as Readable;
      const stop = () => stream.destroy(signal.reason);
      signal.addEventListener('abort', stop);
      stream.on('error', () => {});
      // Electron would keep the connection of an answer that nobody reads to its end.
      stream.on('close', () => {
        signal.removeEventListener('abort', stop);
        outgoing.abort();
      });
      const isBodiless = method === 'HEAD' || NULL_BODY_STATUSES.includes(status);
      answer(() => {
        const headers = toHeaders(incoming.headers);
        const body = isBodiless ? null : (Readable.toWeb(stream) as ReadableStream<Uint8Array>);
        return new Response(body, { status, statusText, headers });
      });
    });

    if (!request.body) outgoing.end();
    else request.arrayBuffer().then((body) => outgoing.end(Buffer.from(body)), fail);
  });
}

function toHeaders(values: Record<string, string | string[]>): Headers {
  const headers = new Headers();
  for (const [name, value] of Object.entries(values)) {
    for (const single of [value].flat()) headers.append(name, single);
  }
  return headers;
}
