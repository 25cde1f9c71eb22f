import http, { type IncomingMessage, validateHeaderValue } from 'node:http';
import https from 'node:https';
import type { TLSSocket } from 'node:tls';
import { connectTrustedTls } from '../util/lsTrust.ts';
import { CSRF_HEADER } from '../util/product.ts';

const BODY = '{}';

interface LoopbackCall {
  csrfToken: string;
  headers?: Record<string, string>;
  /** Aborts the call and closes its connection. */
  signal: AbortSignal;
}

/**
 * Posts an empty JSON object to the language server, and resolves with the answer once its headers have come. Each call
 * has a connection of its own, so that none outlives a restart of the server. Over TLS, nothing is sent before the
 * server's certificate is trusted. There is no Origin header, with which the server would refuse the call.
 */
export async function postToLanguageServer(url: URL, call: LoopbackCall): Promise<IncomingMessage> {
  const { csrfToken, headers, signal } = call;
  validateHeaderValue(CSRF_HEADER, csrfToken);
  const options = {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      'Content-Length': BODY.length,
      [CSRF_HEADER]: csrfToken,
      ...headers,
    },
    signal,
  };
  if (url.protocol === 'http:') return send(http.request(url, { ...options, agent: false }));
  const socket: TLSSocket = await connectTrustedTls({
    host: url.hostname.replace(/^\[|\]$/g, ''),
    port: Number(url.port || 443),
    signal,
  });
  return send(https.request(url, { ...options, createConnection: () => socket }));
}

function send(request: http.ClientRequest): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    request.on('response', resolve).on('error', reject).end(BODY);
    // An answer that switches protocols emits neither "response" nor "error".
    request.on('close', () => reject(new Error('The connection closed without an answer')));
  });
}

/** Reads the whole body as text. If that is too long, gives undefined and closes the connection. */
export async function readBody(
  response: IncomingMessage,
  maxBytes: number,
): Promise<string | undefined> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of response as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > maxBytes) return undefined;
    chunks.push(chunk);
  }
  return Buffer.concat(chunks).toString();
}
