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
  /** Of the hop that runs now, like all below. */
  url: string;
  corsAllowOrigin?: string;
  mimeType?: string;
}

export interface NetworkLogOptions {
  nextSeq(): number;
  /** Where the guest is, for requests that name no document. */
  getDocumentUrl(): string;
  /** The beginning of a response's body, if it is text. */
  readBody(requestId: string): Promise<string | undefined>;
  onEnded(entry: GuestNetworkEntry): void;
}

/**
 * What one guest has loaded, as its protocol session tells it. A request that touches a protected place
 * leaves nothing but its id, so that none of its later events brings it back.
 */
export class GuestNetworkLog {
  /** In the order in which they began. */
  entries: GuestNetworkEntry[] = [];
  readonly #options: NetworkLogOptions;
  readonly #inFlight = new Map<string, InFlightNetworkRequest>();
  readonly #tombstones = new Set<string>();

  constructor(options: NetworkLogOptions) {
    this.#options = options;
  }

  /** The tombstones stay: a sign-in may lead back here with a code in its address. */
  clear(): void {
    this.entries = [];
    this.forgetInFlight();
  }

  /** For when their events may be missed. */
  forgetInFlight(): void {
    this.#inFlight.clear();
  }

  /** For events of the network domain; knows no others. */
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

  /** Also for each further hop of a redirected request. */
  #onRequest(event: Protocol.Network.RequestWillBeSentEvent): void {
    const { requestId, request, initiator, type } = event;
    const url = request.url.trim();
    const documentUrl = event.documentURL || this.#options.getDocumentUrl();
    const documentOrigin = extractHttpOrigin(documentUrl);
    if (
      isProtectedNetworkUrl(url) ||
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
      // Not before: pictures in addresses have megabytes.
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
      // What the last hop's server allows says nothing of this one's.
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
    // A page can make any number of other requests, and they have no further hops.
    if (!request && !extractHttpOrigin(url)) return;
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
    const url = response.url.trim();
    if (
      isProtectedNetworkUrl(url) ||
      isCrossOriginSensitiveBrackwellUrl(url, entry.documentOrigin)
    ) {
      this.#purge(requestId, url);
      return;
    }
    request.url = url;
    request.mimeType = response.mimeType;
    entry.url = sanitizeNetworkUrl(url) || entry.url;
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

  /** Also tells of an entry that newer ones have pushed out meanwhile. */
  #end(entry: GuestNetworkEntry): void {
    entry.finished = true;
    entry.seq = this.#options.nextSeq();
    this.#options.onEnded(entry);
  }
}

/** Scripts of a blank page belong to whoever opened it. */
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
  // A redirect's may come when the next hop has begun, which they would open to the log.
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
