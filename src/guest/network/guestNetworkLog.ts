import type { Protocol } from 'devtools-protocol';
import { dropOldest } from '../../util/dropOldest.ts';
import { extractHttpOrigin } from '../urls/webOrigins.ts';
import {
  canCaptureCrossOriginDetails,
  isSafeTextualMime,
  normalizeResourceType,
} from './captureRules.ts';
import type { GuestNetworkEntry } from './networkEntry.ts';
import { type NetworkHeaders, scrubNetworkHeaders } from './networkHeaders.ts';
import {
  beginningOf,
  isCrossOriginSensitiveBrackwellUrl,
  isProtectedNetworkUrl,
  sanitizeNetworkUrl,
} from './networkUrls.ts';
import { sanitizeUntrustedNetworkText } from './untrustedText.ts';

const MAX_NETWORK_ENTRIES_PER_GUEST = 50;
const MAX_IN_FLIGHT_REQUESTS_PER_GUEST = 128;
const MAX_METHOD_CHARS = 24;
const MAX_STATUS_TEXT_CHARS = 128;
const MAX_ERROR_TEXT_CHARS = 256;

/** A request that hasn't ended. */
interface InFlightNetworkRequest {
  entry: GuestNetworkEntry;
  /** The address that is being requested now, after all redirects so far. */
  url: string;
  corsAllowOrigin?: string;
  mimeType?: string;
}

interface NetworkLogOptions {
  nextSeq(): number;
  /** Address of the guest's document, for requests that don't name theirs. */
  getDocumentUrl(): string;
  /** Gives the beginning of a response's body, if it is text. */
  readBody(requestId: string): Promise<string | undefined>;
  onEnded(entry: GuestNetworkEntry): void;
}

/**
 * Requests of one guest, as its debugger session reports them. Of a request to a protected host only the id is kept,
 * as a tombstone, so that later events don't bring it back.
 */
export class GuestNetworkLog {
  /** The log, in the order in which the requests began. */
  entries: GuestNetworkEntry[] = [];
  readonly #options: NetworkLogOptions;
  readonly #inFlight = new Map<string, InFlightNetworkRequest>();
  readonly #tombstones = new Set<string>();

  constructor(options: NetworkLogOptions) {
    this.#options = options;
  }

  /** Empties the log. Tombstones stay, since a sign-in may still redirect to an address with a code in it. */
  clear(): void {
    this.entries = [];
    this.forgetInFlight();
  }

  /** Called when the events of unfinished requests may be missed. */
  forgetInFlight(): void {
    this.#inFlight.clear();
  }

  /** Takes in an event of the debugger session. Only those of the Network domain count. */
  handleCdpMessage(method: string, params: { requestId?: string }): void {
    const { requestId } = params;
    if (requestId === undefined || this.#tombstones.has(requestId)) return;
    if (method === 'Network.requestWillBeSent') {
      this.#onRequest(params as Protocol.Network.RequestWillBeSentEvent);
      return;
    }
    const request = this.#inFlight.get(requestId);
    if (!request) return;
    switch (method) {
      case 'Network.requestWillBeSentExtraInfo':
        return onRequestHeaders(
          request,
          params as Protocol.Network.RequestWillBeSentExtraInfoEvent,
        );
      case 'Network.responseReceived':
        return this.#onResponse(request, params as Protocol.Network.ResponseReceivedEvent);
      case 'Network.responseReceivedExtraInfo':
        return onResponseHeaders(
          request,
          params as Protocol.Network.ResponseReceivedExtraInfoEvent,
        );
      case 'Network.loadingFailed':
        return this.#onFailure(request, params as Protocol.Network.LoadingFailedEvent);
      case 'Network.loadingFinished':
        this.#onFinish(request, requestId);
    }
  }

  /** Called for each new request, and again for each redirect of it. */
  #onRequest(event: Protocol.Network.RequestWillBeSentEvent): void {
    const { requestId, request, initiator, type } = event;
    const url = beginningOf(request.url.trim());
    const documentUrl = event.documentURL || this.#options.getDocumentUrl();
    const documentOrigin = extractHttpOrigin(beginningOf(documentUrl));
    if (
      isProtectedNetworkUrl(request.url) ||
      isProtectedDocument(documentUrl) ||
      isProtectedDocument(initiator?.url) ||
      isCrossOriginSensitiveBrackwellUrl(url, documentOrigin)
    ) {
      this.#purge(requestId, url);
      return;
    }
    const method =
      sanitizeUntrustedNetworkText(request.method.toUpperCase(), MAX_METHOD_CHARS) || 'GET';
    const mayCapture = canCaptureCrossOriginDetails(url, documentOrigin, undefined);
    const hop = {
      // After the checks above, since `data:` addresses can have megabytes.
      url: sanitizeNetworkUrl(url),
      method,
      resourceType: normalizeResourceType(type, method),
      status: 0,
      statusText: '',
      ok: false,
      requestHeaders: mayCapture ? scrubNetworkHeaders(request.headers) : {},
      responseHeaders: {},
    };
    const earlier = this.#inFlight.get(requestId);
    if (earlier) {
      // Drops what the redirecting server allowed to read, which doesn't hold for the next server.
      this.#inFlight.set(requestId, { entry: Object.assign(earlier.entry, hop), url });
      return;
    }
    const entry: GuestNetworkEntry = {
      seq: this.#options.nextSeq(),
      ...hop,
      ...(documentOrigin && { documentOrigin }),
      finished: false,
    };
    this.#inFlight.set(requestId, { entry, url });
    dropOldest(this.#inFlight, MAX_IN_FLIGHT_REQUESTS_PER_GUEST);
    this.entries.push(entry);
    if (this.entries.length > MAX_NETWORK_ENTRIES_PER_GUEST) this.entries.shift();
  }

  #purge(requestId: string, url: string): void {
    const request = this.#inFlight.get(requestId);
    // Requests other than http and https have no redirects, and a page can make any number of them.
    if (!request && !/^https?:/i.test(url)) return;
    this.#tombstones.add(requestId);
    dropOldest(this.#tombstones, MAX_IN_FLIGHT_REQUESTS_PER_GUEST);
    this.#inFlight.delete(requestId);
    this.entries = this.entries.filter((entry) => entry !== request?.entry);
  }

  #onResponse(
    request: InFlightNetworkRequest,
    { requestId, response, type }: Protocol.Network.ResponseReceivedEvent,
  ): void {
    const { entry } = request;
    const url = beginningOf(response.url.trim());
    // Usually the request's own address, which was checked then.
    const isNewUrl = url !== request.url;
    if (
      isNewUrl &&
      (isProtectedNetworkUrl(response.url) ||
        isCrossOriginSensitiveBrackwellUrl(url, entry.documentOrigin))
    ) {
      this.#purge(requestId, url);
      return;
    }
    if (isNewUrl) entry.url = sanitizeNetworkUrl(url) || entry.url;
    request.url = url;
    request.mimeType = response.mimeType;
    entry.statusText = sanitizeUntrustedNetworkText(response.statusText, MAX_STATUS_TEXT_CHARS);
    if (type) entry.resourceType = normalizeResourceType(type, entry.method);
    setStatus(entry, response.status);
    applyResponseHeaders(request, response.headers);
  }

  #onFailure(request: InFlightNetworkRequest, failure: Protocol.Network.LoadingFailedEvent): void {
    this.#inFlight.delete(failure.requestId);
    const { errorText, corsErrorStatus, blockedReason } = failure;
    const reason = corsErrorStatus?.corsError
      ? `CORS: ${corsErrorStatus.corsError}`
      : blockedReason;
    const text = (errorText || 'net::ERR_FAILED') + (reason ? ` (${reason})` : '');
    request.entry.errorText = sanitizeUntrustedNetworkText(text, MAX_ERROR_TEXT_CHARS);
    request.entry.ok = false;
    this.#end(request.entry);
  }

  async #onFinish(request: InFlightNetworkRequest, requestId: string): Promise<void> {
    this.#inFlight.delete(requestId);
    const { entry } = request;
    const preview = wantsPreview(request) && (await this.#options.readBody(requestId));
    if (preview) entry.responseBodyPreview = preview;
    this.#end(entry);
  }

  /** Reports the request, even if newer ones have pushed it out of the log. */
  #end(entry: GuestNetworkEntry): void {
    entry.finished = true;
    entry.seq = this.#options.nextSeq();
    this.#options.onEnded(entry);
  }
}

/** Requests of a blank page are judged by their own address only. */
const isProtectedDocument = (url: string | undefined) =>
  Boolean(url) && url !== 'about:blank' && isProtectedNetworkUrl(url!);

const mayCapture = ({ url, entry, corsAllowOrigin }: InFlightNetworkRequest) =>
  canCaptureCrossOriginDetails(url, entry.documentOrigin, corsAllowOrigin);

function onRequestHeaders(
  request: InFlightNetworkRequest,
  { headers }: Protocol.Network.RequestWillBeSentExtraInfoEvent,
): void {
  if (mayCapture(request))
    Object.assign(request.entry.requestHeaders, scrubNetworkHeaders(headers));
}

function onResponseHeaders(
  request: InFlightNetworkRequest,
  { statusCode, headers }: Protocol.Network.ResponseReceivedExtraInfoEvent,
): void {
  if (request.entry.status === 0) setStatus(request.entry, statusCode);
  // Those of a redirect may come late, when they would allow the log to read the next server's response.
  if (!REDIRECT_STATUSES.has(statusCode)) applyResponseHeaders(request, headers);
}
const REDIRECT_STATUSES: ReadonlySet<number> = new Set([301, 302, 303, 307, 308]);

function applyResponseHeaders(request: InFlightNetworkRequest, rawHeaders: unknown): void {
  const { entry } = request;
  const headers = scrubNetworkHeaders(rawHeaders);
  request.corsAllowOrigin = headers['access-control-allow-origin'] || request.corsAllowOrigin;
  const merged = { ...entry.responseHeaders, ...headers };
  if (mayCapture(request)) {
    entry.responseHeaders = merged;
    return;
  }
  entry.requestHeaders = {};
  const isPreflight = entry.method === 'OPTIONS' || entry.resourceType === 'preflight';
  entry.responseHeaders = isPreflight ? corsHeadersOf(merged) : {};
}

const corsHeadersOf = (headers: NetworkHeaders): NetworkHeaders =>
  Object.fromEntries(
    Object.entries(headers).filter(([name]) => /^(access-control-|content-type$)/.test(name)),
  );

function setStatus(entry: GuestNetworkEntry, status: number): void {
  entry.status = Math.trunc(status);
  entry.ok = entry.status >= 200 && entry.status < 300;
}

function wantsPreview(request: InFlightNetworkRequest): boolean {
  const { method, status, resourceType, responseHeaders } = request.entry;
  return (
    mayCapture(request) &&
    method !== 'OPTIONS' &&
    method !== 'HEAD' &&
    (status >= 400 || resourceType === 'xhr' || resourceType === 'fetch') &&
    isSafeTextualMime(request.mimeType || responseHeaders['content-type'])
  );
}
