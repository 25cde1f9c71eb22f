import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import { net, type Session } from 'electron';

const NULL_BODY_STATUSES: readonly number[] = [101, 204, 205, 304];

/** Request bodies are sent whole, so all of them together lie in this process's memory. */
const MAX_BODY_BYTES = 512 * 2 ** 20;
/** Smaller bodies are always taken, so that one page's endless upload holds up no other request. */
const SMALL_BODY_BYTES = 2 ** 16;
let bodyBytes = 0;

/** Connection matters of the original request. The engine fails a request that sets one of them. */
const UNCOPYABLE_HEADERS =
  /^(connection|content-length|cookie2|host|keep-alive|proxy-.*|te|trailer|transfer-encoding|upgrade)$/;

/**
 * Sends a request on to another address, with further headers. A redirect comes back as itself. Further signals
 * end it, too. Callers can't join them in a second `Request`: it would hold the first one's time limit only weakly.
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
      if (bodyBytes > MAX_BODY_BYTES && ownBytes > SMALL_BODY_BYTES) {
        throw new Error('Too much to send at once');
      }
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
        // Servers send statuses and header values that no answer can carry.
        fail(error);
      }
    };

    outgoing.on('error', fail);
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
      // Else it would never close.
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

/** To its own server a sidecar's page is no stranger, though it knows itself by another address. */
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
