import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import { OWN_HOSTS } from './forwarder.ts';
import { type Headers as HeaderList, toEntries } from './headers.ts';
import type { PausedRequest } from './interceptor.ts';
import { addressInApplication, addressInEngine } from './schemeAddresses.ts';

/** Answers a request. `length` is that of the body, which isn't in the request's headers. */
export type Answer = (request: Request, length?: string) => Response | Promise<Response>;

interface Ticket {
  url: string;
  answer: Answer;
}

/** Headers that concern only Chromium and this server. Custom schemes have no cookies. */
const PRIVATE_HEADERS = new Set([
  'accept-encoding',
  'connection',
  'content-length',
  'cookie',
  'host',
]);
/** Headers that Chromium must not get: the body is decoded already, and cookies would count for this server. */
const DROPPED_HEADERS = /^(content-(encoding|length)|set-cookie)$/;
const BODILESS = [204, 205, 304];

const tickets = new Map<string, Ticket>();
/** The documents that are being answered. */
const documents = new Map<PausedRequest, AbortController>();
const server = createServer((request, response) => void serve(request, response));
let listening: Promise<unknown> | undefined;

/**
 * Answers a paused request in place of its server. A document is answered whole, as `'self'` in its policy means the
 * address that it came from. Any other request is sent to a server on 127.0.0.1, which its page doesn't notice, so
 * that bodies can stream in both directions.
 */
export async function answerHere(
  request: PausedRequest,
  url: string,
  answer: Answer,
  sent?: HeaderList,
): Promise<void> {
  const { resourceType, request: asked } = request.event;
  const parts = asked.postDataEntries?.map(({ bytes = '' }) => Buffer.from(bytes, 'base64'));
  const body = parts && Buffer.concat(parts);
  if (resourceType !== 'Document' || (asked.hasPostData && !body)) {
    const headers = sent && toEntries(sent);
    return request.continue({ url: await addressFor({ url, answer }), headers });
  }
  const leaving = new AbortController();
  documents.set(request, leaving);
  try {
    const { method } = asked;
    const { signal } = leaving;
    const headers = toRequestHeaders(sent ?? asked.headers);
    const response = await answer(
      new Request(url, { method, headers, signal, ...(body && { body }) }),
      body && `${body.length}`,
    );
    request.fulfill({
      responseCode: response.status,
      responsePhrase: response.statusText || undefined,
      responseHeaders: toAnswerHeaders(url, response).map(([name, value]) => ({ name, value })),
      body: Buffer.from(await response.arrayBuffer()).toString('base64'),
    });
  } catch (error) {
    if (leaving.signal.aborted) return;
    // Chromium takes only a fixed set of errors.
    const navigation = request.page?.navigations.find(request.event.networkId);
    if (navigation) navigation.error = (error as Error).message;
    request.fail('Failed');
  } finally {
    documents.delete(request);
  }
}

/** Stops answering documents for which Chromium no longer waits. */
export function abandonDocuments(isAbandoned: (request: PausedRequest) => boolean): void {
  for (const [request, leaving] of documents) if (isAbandoned(request)) leaving.abort();
}

/** Whether a response came from this module. */
export const isAnsweredHere = (request: PausedRequest) =>
  new URL(request.event.request.url).hostname.endsWith(OWN_HOSTS);

async function addressFor(ticket: Ticket): Promise<string> {
  listening ??= once(server.listen(0, '127.0.0.1').unref(), 'listening');
  await listening;
  const { port } = server.address() as AddressInfo;
  const key = randomUUID();
  tickets.set(key, ticket);
  // Chromium opens only six connections to a host. With one host for all, six unanswered requests would block the rest.
  return `http://${key}${OWN_HOSTS}:${port}/${key}`;
}

async function serve(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
  const key = incoming.url?.slice(1) ?? '';
  const ticket = tickets.get(key);
  tickets.delete(key);
  if (!ticket) return void outgoing.destroy();
  const leaving = new AbortController();
  outgoing.on('close', () => leaving.abort());
  try {
    const request = toRequest(ticket.url, incoming, leaving.signal);
    const response = await ticket.answer(request, incoming.headers['content-length']);
    outgoing.writeHead(response.status, response.statusText, toAnswerHeaders(ticket.url, response));
    if (!response.body || BODILESS.includes(response.status)) return void outgoing.end();
    await pipeline(Readable.fromWeb(response.body as ReadableStream), outgoing);
  } catch {
    // The page gets a network error.
    outgoing.destroy();
  }
}

function toRequest(url: string, incoming: IncomingMessage, signal: AbortSignal): Request {
  const { method = 'GET' } = incoming;
  const hasBody = method !== 'GET' && method !== 'HEAD';
  return new Request(url, {
    method,
    headers: toRequestHeaders(incoming.headers),
    signal,
    ...(hasBody && { body: Readable.toWeb(incoming) as never, duplex: 'half' }),
  });
}

function toRequestHeaders(sent: NodeJS.Dict<string | string[]>): Headers {
  const headers = new Headers();
  for (const [name, value] of Object.entries(sent)) {
    if (PRIVATE_HEADERS.has(name.toLowerCase())) continue;
    for (const single of [value ?? ''].flat()) headers.append(name, addressInApplication(single));
  }
  return headers;
}

function toAnswerHeaders(url: string, { headers }: Response): [string, string][] {
  const kept = [...headers].filter(([name]) => !DROPPED_HEADERS.test(name));
  return kept.map(([name, value]) => [
    name,
    name === 'location' ? addressInEngine(new URL(value, url).href) : value,
  ]);
}
