import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import { net, type Session } from 'electron';

const NULL_BODY_STATUSES: readonly number[] = [101, 204, 205, 304];

/** Bytes of all request bodies together. They are kept in memory until they are complete and sent. */
const MAX_BODY_BYTES = 512 * 2 ** 20;
/** Further bytes that only small bodies may use, so that one page's endless upload blocks no other request. */
const RESERVED_BYTES = 64 * 2 ** 20;
const SMALL_BODY_BYTES = 2 ** 16;
let bodyBytes = 0;

/** Headers that belong to the original connection. Chromium refuses requests that set them. */
const UNCOPYABLE_HEADERS =
  /^(connection|content-length|cookie2|host|keep-alive|proxy-.*|te|trailer|transfer-encoding|upgrade)$/;

/**
 * Sends a request to another address, with further headers. A redirect is returned, not followed. Pass further abort
 * signals as arguments: a copy of the request holds them only weakly, so they could be garbage-collected.
 */
export function fetchWithoutFollowing(
  url: string,
  request: Request,
  session?: Session,
  headers: Record<string, string> = {},
  ...signals: AbortSignal[]
): Promise<Response> {
  const { method } = request;
  const signal = AbortSignal.any([request.signal, ...signals]);
  let ownBytes = 0;
  const readBody = async (body: ReadableStream<Uint8Array>) => {
    const chunks: Buffer[] = [];
    for await (const chunk of Readable.fromWeb(body, { signal })) {
      ownBytes += chunk.length;
      bodyBytes += chunk.length;
      const reserved = ownBytes > SMALL_BODY_BYTES ? 0 : RESERVED_BYTES;
      if (bodyBytes > MAX_BODY_BYTES + reserved) throw new Error('Too much to send at once');
      chunks.push(chunk);
    }
    return Buffer.concat(chunks);
  };
  const body = request.body && readBody(request.body);
  const answered = new Promise<Response>((resolve, reject) => {
    signal.throwIfAborted();
    const origin = originFor(url, request);
    const outgoing = net.request({
      url,
      method,
      session,
      headers,
      redirect: 'manual',
      ...(origin ? { origin, credentials: 'same-origin' } : { credentials: 'include' }),
    });
    for (const [name, value] of request.headers) {
      if (!UNCOPYABLE_HEADERS.test(name)) outgoing.setHeader(name, value);
    }
    if (origin) outgoing.setHeader('origin', origin);

    const fail = (error: unknown) => {
      signal.removeEventListener('abort', abort);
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
        // `Response` refuses some status codes and header values that servers send.
        fail(error);
      }
    };

    outgoing.on('error', fail);
    // Electron ends the request unless this listener calls `followRedirect`.
    outgoing.on('redirect', (status, _method, location, values) => {
      answer(() => {
        const headers = toHeaders(values);
        headers.set('location', location);
        return new Response(null, { status, headers });
      });
    });
    outgoing.on('response', (incoming) => {
      const { statusCode: status, statusMessage: statusText } = incoming;
      // Electron's types don't say that this is a stream.
      const stream = incoming as unknown as Readable;
      const stop = () => stream.destroy(signal.reason);
      signal.addEventListener('abort', stop);
      stream.on('error', () => {});
      // Without the abort, Electron keeps the connection open if the body isn't read to its end.
      stream.on('close', () => {
        signal.removeEventListener('abort', stop);
        outgoing.abort();
      });
      const isBodiless = method === 'HEAD' || NULL_BODY_STATUSES.includes(status);
      // Without this, a stream that isn't read would never close.
      if (isBodiless) stream.resume();
      answer(() => {
        const headers = toHeaders(incoming.headers);
        const body = isBodiless ? null : (Readable.toWeb(stream) as ReadableStream<Uint8Array>);
        return new Response(body, { status, statusText, headers });
      });
    });

    if (!body) outgoing.end();
    else body.then((whole) => outgoing.end(whole), fail);
  });
  void Promise.allSettled([answered, body]).then(() => {
    bodyBytes -= ownBytes;
  });
  return answered;
}

/** The `Origin` header to send: a plug-in's own `plugin://` origin becomes that of its server. */
function originFor(url: string, request: Request): string | null {
  const origin = request.headers.get('origin');
  const { protocol, host } = new URL(request.url);
  return origin === `${protocol}//${host}` ? new URL(url).origin : origin;
}

function toHeaders(values: Record<string, string | string[]>): Headers {
  const headers = new Headers();
  for (const [name, value] of Object.entries(values)) {
    for (const single of [value].flat()) headers.append(name, single);
  }
  return headers;
}
