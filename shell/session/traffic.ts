/*
 * Puts a session's requests before its hooks and custom schemes, and lets them pass, changes,
 * refuses or answers them. Paused requests of pages enter by `judge`, first before they are sent
 * and again with their response if the session pauses those; the application's enter by `send`,
 * and WebSockets by `sockets`. These paths share the steps that ask the hooks about headers and
 * responses. What the hooks were told is remembered, so that `ended` can report how a page's
 * request came out.
 */
import type { IncomingMessage } from 'node:http';
import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';
import { type Answer, answerHere, isAnsweredHere } from '../engine/answerHere.ts';
import type { Headers } from '../engine/headers.ts';
import * as headerList from '../engine/headers.ts';
import type { PausedRequest } from '../engine/interceptor.ts';
import { addressInEngine } from '../engine/schemeAddresses.ts';
import { state } from '../state.ts';
import { Client, type Outgoing, type SessionNetwork, toResponse } from './client.ts';
import { CookieJar } from './cookies.ts';
import { describe, isOfOtherHost, isOfThirdParty } from './requestDetails.ts';
import { Schemes } from './schemes.ts';
import { type RequestDetails, WebRequest } from './webRequest.ts';
import { type Asker, WebSockets } from './webSockets.ts';

/**
 * Counts the application's requests and the WebSockets of all sessions, so no two of these get the
 * same number.
 */
let lastOwnId = 0;
const CANCELLED = 'net::ERR_BLOCKED_BY_CLIENT';

/** Headers that Chromium applies before it pauses a response. To change them, the document must be answered anew. */
const POLICY = /^(content-security-policy.*|x-frame-options|cross-origin-.*)$/;

/**
 * Matches `chrome:` and `chrome-extension:`, and only at the start of an address.
 */
const CHROMIUM_SCHEMES = /^chrome(-extension)?:/;

/**
 * The common form of a response, whether Node received it or Chromium paused it.
 */
interface ServerAnswer {
  status: number;
  statusText: string;
  headers: Headers;
}

/** Applies a session's hooks and custom schemes to the requests of its pages, its workers and the application. */
export class Traffic {
  readonly jar: CookieJar;
  readonly sockets = new WebSockets((...socket) => this.#askAboutSocket(...socket));
  #client: Client;
  #hooks: WebRequest;
  #schemes: Schemes;
  /** Running requests by id. Only kept if a hook needs their end. */
  #running = new Map<string, RequestDetails>();
  /**
   * Keyed by the details object itself, so `ended` finds an answer only if the same object is in
   * `#running`. Entries vanish with their details.
   */
  #answers = new WeakMap<RequestDetails, ReturnType<typeof statusOf>>();

  constructor(network: SessionNetwork, hooks: WebRequest, schemes: Schemes) {
    this.#hooks = hooks;
    this.#schemes = schemes;
    this.jar = new CookieJar(network.context);
    this.#client = new Client(network);
  }

  /**
   * False means that nothing was done and the engine may let the request go on unchanged. True
   * means that it has been, or will be, dealt with here.
   */
  judge(request: PausedRequest): boolean | Promise<boolean> {
    // These are parts of Chromium itself, such as its PDF viewer.
    if (CHROMIUM_SCHEMES.test(request.event.request.url)) return false;
    // Without hooks only the custom schemes matter, and no promise is needed.
    if (!request.isResponse && WebRequest.isIdle(this.#hooks)) {
      return Schemes.answer(this.#schemes, request);
    }
    const judged = request.isResponse ? this.#judgeAnswer(request) : this.#judgeRequest(request);
    return judged.catch((error) => {
      // A server may send anything, and no response may end the application.
      state.faults.push(`request of ${request.event.request.url}: ${error}`);
      // The request is still paused, and its page would wait for it without an end.
      return refuse(request);
    });
  }

  async #judgeRequest(request: PausedRequest): Promise<boolean> {
    const asked = request.event.request;
    const details = describe(request);
    // Comes before the first hook, so that a request which a hook cancels is still known when its
    // failure is reported.
    this.#follow(request, details);
    const before = await WebRequest.ask(this.#hooks, 'onBeforeRequest', details);
    if (before?.cancel) return refuse(request);
    if (before?.redirectURL) return redirect(request, before.redirectURL);
    // Comes after `onBeforeRequest`, which can thus cancel or redirect requests of custom schemes
    // too. The hooks for headers aren't asked about them.
    if (Schemes.answer(this.#schemes, request)) return true;

    const headers = await this.#headersToSend(details, asked.headers);
    if (!headers) return refuse(request);
    if (this.#mustFetchHere(request, headers)) {
      // The cookie that the hooks have left goes beside the copy of the request. If they removed
      // it, it is undefined and `#fetchHere` leaves it out.
      const { cookie } = headerList.lowered(headers);
      const fetchHere: Answer = (copy, length) =>
        this.#fetchHere(details, copy, { cookie, 'content-length': length });
      // Not awaited, so the verdict doesn't wait for the server.
      void answerHere(request, details.url, fetchHere, headers);
      return true;
    }
    // Unchanged headers leave the request to the engine.
    if (headerList.isSame(headers, asked.headers)) return false;
    request.continue({ headers: headerList.toEntries(headers) });
    return true;
  }

  /** Called when a request has ended. `id` is that of the pages' protocol sessions. */
  ended(id: string, error?: string): void {
    const details = this.#running.get(id);
    // Removed before the hooks are told, so an end is reported once at most.
    this.#running.delete(id);
    if (!details) return;
    const told = { ...details, timestamp: Date.now(), fromCache: false };
    const answer = this.#answers.get(details);
    // An error goes to `onErrorOccurred`, and otherwise a known answer to `onCompleted`. A request
    // that ended well without an answer seen here is told to neither.
    if (error) void WebRequest.ask(this.#hooks, 'onErrorOccurred', { ...told, error });
    else if (answer) {
      void WebRequest.ask(this.#hooks, 'onCompleted', { ...told, ...answer, error: 'net::OK' });
    }
  }

  /** Forgets the running requests of a page that has closed, as Chromium doesn't report their end. */
  closed(page: object): void {
    for (const [id, { webContents }] of this.#running) {
      // A Map may lose entries while it is being iterated.
      if (webContents === page) this.#running.delete(id);
    }
  }

  #follow({ event }: PausedRequest, details: RequestDetails): void {
    // Without a network id no end could be matched. Setting an id again replaces its details, as
    // happens when a request is redirected or its response is paused.
    if (!event.networkId || !WebRequest.has(this.#hooks, 'onCompleted', 'onErrorOccurred')) return;
    this.#running.set(event.networkId, details);
  }

  async #askAboutSocket(url: string, asker?: Asker): Promise<boolean> {
    const contents = asker?.page.contents;
    // False also without an asker, as undefined isn't false. The hooks then get no contents and a
    // null frame.
    const isThere = contents?.isDestroyed() === false;
    const details: RequestDetails = {
      id: ++lastOwnId,
      url,
      method: 'GET',
      resourceType: 'webSocket',
      webContentsId: isThere ? contents.id : undefined,
      webContents: isThere ? contents : undefined,
      frame: isThere ? (asker?.frame as unknown as Electron.WebFrameMain) : null,
      referrer: asker?.page.navigations.url ?? '',
      timestamp: Date.now(),
    };
    const answer = await WebRequest.ask(this.#hooks, 'onBeforeRequest', details);
    if (answer?.cancel) return false;
    // Chromium sends the cookies in any case. So if a hook removes them, the connection is refused.
    const cookie = await this.jar.headerFor(new URL(url), isOfThirdParty(details));
    const headers = await this.#headersToSend(details, cookie ? { Cookie: cookie } : {});
    // Two things refuse the socket: a hook that cancels, and a cookie that was there and is
    // missing from the hooks' headers. Without a cookie, any headers do.
    return headers !== undefined && (!cookie || 'cookie' in headerList.lowered(headers));
  }

  /** Sends a request of the application, through the session's hooks. Redirects aren't followed. */
  async send(url: URL, outgoing: Outgoing): Promise<IncomingMessage> {
    // A cancelled request throws, at the request as well as at the response.
    const { method, headers } = outgoing;
    const details: RequestDetails = {
      id: ++lastOwnId,
      url: url.href,
      method,
      resourceType: 'other',
      referrer: `${headers.referer ?? ''}`,
      timestamp: Date.now(),
    };
    const before = await WebRequest.ask(this.#hooks, 'onBeforeRequest', details);
    if (before?.cancel) throw new Error(CANCELLED);
    // Starts again with the new address, so the hooks are asked about that one too, under a new
    // id.
    if (before?.redirectURL) return this.send(new URL(before.redirectURL), outgoing);
    const handler = Schemes.handlerFor(this.#schemes, url.href);
    // A custom scheme is answered at once, without the hooks for headers or the network.
    if (handler) return fromHandler(handler, url, outgoing);
    const sent = await this.#headersToSend(details, headers as Record<string, string>);
    if (!sent) throw new Error(CANCELLED);
    const received = await this.#client.send(url, { ...outgoing, headers: sent });
    const answer = await this.#answerToUse(details, toAnswer(received));
    if (!answer) {
      // The body won't be read, so its stream has to be ended here.
      received.destroy();
      throw new Error(CANCELLED);
    }
    received.statusCode = answer.status;
    // `toAnswer` passes on this very object, so it differs only if a hook has given other headers.
    // Otherwise the received ones stay as Node made them.
    if (answer.headers !== received.headersDistinct) {
      received.headers = headerList.joined(answer.headers);
    }
    return received;
  }

  /** Asks the hooks which headers to send. Undefined if they cancel the request. */
  async #headersToSend(
    details: RequestDetails,
    headers: Record<string, string>,
  ): Promise<Headers | undefined> {
    // The hook gets a copy, so altering it without returning it changes nothing that is sent.
    const requestHeaders = { ...headers };
    const told = { ...details, requestHeaders };
    const answer = await WebRequest.ask(this.#hooks, 'onBeforeSendHeaders', told);
    if (answer?.cancel) return undefined;
    // Returned headers replace the whole set: one that the hook leaves out isn't sent.
    const sent = answer?.requestHeaders ?? headers;
    // This hook can only watch, so nobody waits for it.
    void WebRequest.ask(this.#hooks, 'onSendHeaders', {
      ...details,
      requestHeaders: sent as Record<string, string>,
    });
    return sent;
  }

  /**
   * Whether the shell must send the request itself. Chromium sends its cookies whatever the headers say, and stores a
   * server's new ones before a hook sees them. The second matters only for frames of other hosts.
   */
  #mustFetchHere(request: PausedRequest, headers: Headers): boolean {
    // Names are lowered on both sides, as a hook may write them otherwise. If `Cookie` was there
    // and the hook returns only `Accept`, the cookie counts as withheld.
    const sent = headerList.lowered(request.event.request.headers);
    const left = headerList.lowered(headers);
    const isWithheld = ['cookie', 'authorization'].some((name) => name in sent && !(name in left));
    return (
      isWithheld || (WebRequest.has(this.#hooks, 'onHeadersReceived') && isOfOtherHost(request))
    );
  }

  async #fetchHere(
    details: RequestDetails,
    request: Request,
    further: Record<string, string | string[] | undefined>,
  ): Promise<Response> {
    const url = new URL(request.url);
    const { method, signal, body } = request;
    // An undefined value would overwrite the copy's header of the same name.
    const known = Object.entries(further).filter(([, value]) => value !== undefined);
    // `further` stands last and so wins over the copy's own headers.
    const headers = Object.fromEntries([...request.headers, ...known]) as Headers;
    // Chromium has compared the page's origin with that of the shell's own server.
    const isOwn = URL.parse(details.referrer)?.origin === url.origin;
    if (isOwn && headers['sec-fetch-site']) headers['sec-fetch-site'] = 'same-origin';
    // A part of an encoded body can't be decoded.
    if (headers.range) headers['accept-encoding'] = 'identity';
    const received = await this.#client.send(url, {
      method,
      signal,
      headers,
      body: body ? Readable.fromWeb(body as ReadableStream) : undefined,
    });
    const answer = await this.#answerToUse(details, toAnswer(received));
    if (!answer) {
      received.destroy();
      throw new Error(CANCELLED);
    }
    received.statusCode = answer.status;
    received.statusMessage = answer.statusText;
    const cookies = headerList.valuesOf(answer.headers, 'set-cookie');
    // Takes the cookies from the headers that the hooks have left, so a hook can remove one before
    // it is stored. They are kept before the response is handed on, so the page finds them when it
    // arrives.
    await this.jar.keep(url, isOfThirdParty(details) ? cookies.filter(isForThirdParties) : cookies);
    return toResponse(received, answer.headers);
  }

  /** Asks the hooks what the page gets of a response. Undefined if they cancel the request. */
  async #answerToUse(
    details: RequestDetails,
    received: ServerAnswer,
  ): Promise<ServerAnswer | undefined> {
    const { status, statusText, headers } = received;
    const answered = statusOf(received);
    // Kept for `onCompleted`, which is told the server's answer as it was before the hooks changed
    // it.
    this.#answers.set(details, answered);
    const told = { ...details, ...answered };
    const changes = await WebRequest.ask(this.#hooks, 'onHeadersReceived', told);
    if (changes?.cancel) return undefined;
    // `HTTP/1.1 404 Not Found` gives the code `404` and the text `Not Found`. Without a status
    // line from the hook, nothing matches and the server's status stays.
    const [, code, text = ''] = /^\S+ (\d+) ?(.*)$/.exec(changes?.statusLine ?? '') ?? [];
    const answer = {
      status: code ? Number(code) : status,
      statusText: code ? text : statusText,
      headers: changes?.responseHeaders ?? headers,
    };
    const seen = { ...told, responseHeaders: answer.headers as Record<string, string[]> };
    const [redirectURL] = headerList.valuesOf(answer.headers, 'location');
    if (redirectURL && status >= 300 && status < 400) {
      void WebRequest.ask(this.#hooks, 'onBeforeRedirect', {
        ...seen,
        redirectURL: URL.parse(redirectURL, details.url)?.href ?? redirectURL,
        fromCache: false,
      });
    } else void WebRequest.ask(this.#hooks, 'onResponseStarted', { ...seen, fromCache: false });
    return answer;
  }

  async #judgeAnswer(request: PausedRequest): Promise<boolean> {
    // No status means that there is no response to judge, as when the request failed.
    const { responseStatusCode: status } = request.event;
    // The hooks have already seen responses that the shell itself has fetched.
    if (!status || isAnsweredHere(request)) return false;
    const {
      responseStatusText: statusText = '',
      responseHeaders = [],
      resourceType,
    } = request.event;
    const headers = headerList.fromEntries(responseHeaders);
    const details = describe(request);
    // These details are a new object, so they must replace those of the request for `ended` to
    // find the answer.
    this.#follow(request, details);
    const answer = await this.#answerToUse(details, { status, statusText, headers });
    if (!answer) return refuse(request);
    // An answer that the hooks left as it was needs no rewriting.
    if (answer.status === status && headerList.isSame(answer.headers, headers)) return false;
    const changed = {
      responseCode: answer.status,
      responsePhrase: answer.statusText || undefined,
      responseHeaders: headerList.toEntries(answer.headers),
    };
    // Looks at the headers from the server, not the changed ones, as those are what Chromium has
    // applied.
    const isRuled = responseHeaders.some(({ name }) => POLICY.test(name.toLowerCase()));
    if (resourceType === 'Document' && isRuled && status < 300) await request.replace(changed);
    else request.continueResponse(changed);
    return true;
  }
}

/**
 * Gives a handler's response the shape of a Node message, so callers of `send` can treat both
 * alike.
 */
async function fromHandler(
  handler: Answer,
  url: URL,
  outgoing: Outgoing,
): Promise<IncomingMessage> {
  const { method, headers, body, signal } = outgoing;
  // `Request` throws if a GET or HEAD has a body, and Node demands `duplex` for a body that is a
  // stream.
  const request = new Request(url, {
    method,
    headers: headerList.toEntries(headers).map(({ name, value }) => [name, value]),
    signal,
    ...(!/^(GET|HEAD)$/.test(method) && { body: body as never, duplex: 'half' }),
  });
  const response = await handler(request);
  // A response without a body becomes an empty stream, which still ends for its reader.
  const stream = response.body
    ? Readable.fromWeb(response.body as ReadableStream)
    : Readable.from([]);
  return Object.assign(stream, {
    statusCode: response.status,
    statusMessage: response.statusText,
    headers: headerList.joined(
      headerList.fromEntries([...response.headers].map(([name, value]) => ({ name, value }))),
    ),
  }) as unknown as IncomingMessage;
}

/**
 * Returns true, the verdict for a request that has been dealt with, so that callers can return it
 * directly.
 */
function refuse(request: PausedRequest): true {
  request.fail('BlockedByClient');
  return true;
}

/** Redirects the request by a response, with the headers that let a page's own fetch read it. */
function redirect(request: PausedRequest, url: string): true {
  // The origin is repeated by name, as `*` isn't valid together with credentials. Without an
  // origin there is nobody to permit.
  const { Origin: origin } = request.event.request.headers;
  const headers = {
    location: addressInEngine(url),
    ...(origin && {
      'access-control-allow-origin': origin,
      'access-control-allow-credentials': 'true',
    }),
  };
  // Status 307 keeps the method and the body, so a POST stays one.
  request.fulfill({ responseCode: 307, responseHeaders: headerList.toEntries(headers) });
  return true;
}

/**
 * `a=1; SameSite=None; Secure` passes, while `a=1` or one with `SameSite=Lax` doesn't.
 */
const isForThirdParties = (cookie: string) => /; *samesite=none/i.test(cookie);

/**
 * The headers are copied, so a hook that alters them leaves the received ones alone. Trimming
 * drops the space after the code when there is no text: `HTTP/1.1 200`.
 */
const statusOf = ({ status, statusText, headers }: ServerAnswer) => ({
  statusCode: status,
  statusLine: `HTTP/1.1 ${status} ${statusText}`.trim(),
  responseHeaders: { ...headers } as Record<string, string[]>,
});

function toAnswer(received: IncomingMessage): ServerAnswer {
  // `headersDistinct` has a list for each name, which keeps several values of one header apart.
  const { statusCode: status = 0, statusMessage: statusText = '', headersDistinct } = received;
  return { status, statusText, headers: headersDistinct as Headers };
}
