import { parseJson } from '../../util/parseJson.ts';
import { CSRF_HEADER } from '../../util/product.ts';
import type { DiscoveryRecord } from '../bootstrap/protocol.ts';
import { bootstrapTokenOf, discardBody, readTextCapped } from './answers.ts';
import type { Transport } from './transport.ts';

const RPC_TIMEOUT_MS = 20_000;
const MAX_RPC_ANSWER_BYTES = 16 * 2 ** 20;
const MINT_TIMEOUT_MS = 10_000;
const MAX_MINT_ANSWER_BYTES = 2 ** 16;

export interface CallOptions {
  headers?: Record<string, string>;
  timeoutMs?: number;
  maxBytes?: number;
}

export interface RemoteLsAnswer {
  status: number;
  /** Undefined if the answer isn't JSON. */
  body?: unknown;
}

type Discovery = Pick<DiscoveryRecord, 'httpPort' | 'csrfToken'>;

/** Calls a host's language server through ssh, by its HTTP port on the host's own loopback. */
export class TunnelledServer {
  readonly #transport: Transport;
  readonly #discovery: Discovery;

  constructor(transport: Transport, discovery: Discovery) {
    this.#transport = transport;
    this.#discovery = discovery;
  }

  /** Whether the server has an HTTP port, without which it can't be called. */
  get hasHttpPort(): boolean {
    return this.#discovery.httpPort > 0;
  }

  async call(method: string, body: unknown, options: CallOptions = {}): Promise<RemoteLsAnswer> {
    const response = await this.#callMethod(method, body, options);
    const text = await readTextCapped(response, options.maxBytes ?? MAX_RPC_ANSWER_BYTES);
    return { status: response.status, body: parseJson(text) };
  }

  /** Asks the server to exit, which it may do before it answers. Resolves with the HTTP status. */
  async exit(timeoutMs: number): Promise<number> {
    return statusOf(await this.#callMethod('Exit', {}, { timeoutMs }));
  }

  /** The HTTP status of the server's health check, 200 if all is well. */
  async health(timeoutMs: number): Promise<number> {
    // Chromium could answer from its cache.
    const headers = { 'cache-control': 'no-cache' };
    return statusOf(await this.#fetch('/healthz', { headers }, timeoutMs));
  }

  /** A one-time token for the server's page, or the reason why the server gives none. */
  async mintUiToken(): Promise<{ token: string } | { refusal: string }> {
    // Without an Origin header, since no page sends this request.
    const headers = {
      'content-type': 'application/json',
      [CSRF_HEADER]: this.#discovery.csrfToken,
    };
    const init = { method: 'POST', headers, body: '{}' };
    const response = await this.#fetch('/auth/mint', init, MINT_TIMEOUT_MS);
    if (response.status !== 200) return { refusal: `HTTP ${statusOf(response)}` };
    const token = bootstrapTokenOf(await readTextCapped(response, MAX_MINT_ANSWER_BYTES));
    return token ? { token } : { refusal: 'an invalid answer' };
  }

  #callMethod(method: string, body: unknown, options: CallOptions): Promise<Response> {
    const headers = new Headers(options.headers);
    headers.set('content-type', 'application/json');
    headers.set('connect-protocol-version', '1');
    headers.set(CSRF_HEADER, this.#discovery.csrfToken);
    const path = `/ryx.language_server_pb.LanguageServerService/${method}`;
    const init = { method: 'POST', headers, body: JSON.stringify(body) };
    return this.#fetch(path, init, options.timeoutMs ?? RPC_TIMEOUT_MS);
  }

  #fetch(path: string, init: RequestInit, timeoutMs: number): Promise<Response> {
    const url = `http://127.0.0.1:${this.#discovery.httpPort}${path}`;
    const signal = AbortSignal.timeout(timeoutMs);
    return this.#transport.fetch(url, { ...init, signal });
  }
}

function statusOf(response: Response): number {
  discardBody(response);
  return response.status;
}
