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
  /** None when the answer was empty, or no JSON. */
  body?: unknown;
}

type Discovery = Pick<DiscoveryRecord, 'httpPort' | 'csrfToken'>;

/** A host's language server, asked on the host's own loopback. */
export class TunnelledServer {
  readonly #transport: Transport;
  readonly #discovery: Discovery;

  constructor(transport: Transport, discovery: Discovery) {
    this.#transport = transport;
    this.#discovery = discovery;
  }

  /** Without one the server can't be asked anything. */
  get hasHttpPort(): boolean {
    return this.#discovery.httpPort > 0;
  }

  async call(method: string, body: unknown, options: CallOptions = {}): Promise<RemoteLsAnswer> {
    const response = await this.#callMethod(method, body, options);
    const text = await readTextCapped(response, options.maxBytes ?? MAX_RPC_ANSWER_BYTES);
    return { status: response.status, body: parseJson(text) };
  }

  /** Asks the server to end, which it may do before it answers. Gives the HTTP status. */
  async exit(timeoutMs: number): Promise<number> {
    return statusOf(await this.#callMethod('Exit', {}, { timeoutMs }));
  }

  async health(timeoutMs: number): Promise<number> {
    // The engine could have an older answer at hand.
    const headers = { 'cache-control': 'no-cache' };
    return statusOf(await this.#fetch('/healthz', { headers }, timeoutMs));
  }

  /** A token for one load of the server's page, or why the server gives none. */
  async mintUiToken(): Promise<{ token: string } | { refusal: string }> {
    // No Origin header: this is the application asking, not a page.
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
