import { EventEmitter, once } from 'node:events';
import type { Protocol } from 'devtools-protocol';
import type { Page } from '../page/page.ts';
import type { Session } from './devtools.ts';
import type { BrowserContext } from './engine.ts';
import { schemePatterns } from './schemeAddresses.ts';

type Paused = Protocol.Fetch.RequestPausedEvent;
type Pattern = Protocol.Fetch.RequestPattern;
type Changes<T> = Omit<T, 'requestId'>;

/** Headers that are wrong once Chromium has decoded the body. */
const ENCODING = /^content-(encoding|length)$/i;

/** A paused request, which waits for a decision. */
export class PausedRequest {
  readonly event: Paused;
  /** Missing for workers, and for a window that no opener has allowed. */
  readonly page: Page | undefined;
  readonly context: BrowserContext;
  #browser: Session;

  constructor(event: Paused, page: Page | undefined, context: BrowserContext, browser: Session) {
    this.event = event;
    this.page = page;
    this.context = context;
    this.#browser = browser;
  }

  /** Whether this is the response. Each request may be paused before it is sent and when its response arrives. */
  get isResponse(): boolean {
    const { responseStatusCode, responseErrorReason } = this.event;
    return responseStatusCode !== undefined || responseErrorReason !== undefined;
  }

  continue(changes?: Changes<Protocol.Fetch.ContinueRequestRequest>): void {
    if (this.isResponse) this.#deliver();
    this.#browser.post('Fetch.continueRequest', { ...changes, requestId: this.event.requestId });
  }
  continueResponse(changes?: Changes<Protocol.Fetch.ContinueResponseRequest>): void {
    this.#deliver();
    this.#browser.post('Fetch.continueResponse', { ...changes, requestId: this.event.requestId });
  }
  fulfill(answer: Changes<Protocol.Fetch.FulfillRequestRequest>): void {
    const { requestId } = this.event;
    // The answer may be too long for the DevTools pipe.
    const fail = () => this.fail('Failed');
    this.#deliver();
    this.#browser.send('Fetch.fulfillRequest', { ...answer, requestId }).catch(fail);
  }
  /** Passes on the server's document with other headers. */
  async replace(answer: Changes<Protocol.Fetch.FulfillRequestRequest>): Promise<void> {
    const { requestId } = this.event;
    try {
      const received = await this.#browser.send('Fetch.getResponseBody', { requestId });
      const { body, base64Encoded } = received;
      const responseHeaders = answer.responseHeaders?.filter(({ name }) => !ENCODING.test(name));
      const text = base64Encoded ? body : Buffer.from(body).toString('base64');
      this.fulfill({ ...answer, responseHeaders, body: text });
    } catch {
      // The page has navigated away, or its renderer process is gone.
      this.fail('Aborted');
    }
  }
  /** Fails the request. Any reason but "Aborted" replaces the old document with an error page. */
  fail(errorReason: Protocol.Network.ErrorReason): void {
    this.#deliver();
    this.#browser.post('Fetch.failRequest', { errorReason, requestId: this.event.requestId });
  }

  /** Tells the page that a document or its error page arrives now. */
  #deliver(): void {
    const { resourceType, frameId, networkId } = this.event;
    if (resourceType === 'Document') this.page?.navigations.arrives(frameId, networkId);
  }
}

/** Decides about a request and returns true, or leaves it to the next step. */
export type Step = (request: PausedRequest) => boolean | Promise<boolean>;

const STEPS: Step[] = [
  explainFailure,
  vetoNavigation,
  (request) => request.context.judge?.(request) ?? false,
];
const MAX_ASKERS = 1000;
/** Time in which a page must tell of a new frame whose first request is paused already. */
const FRAME_NOTICE_MS = 5000;

/** Pauses the requests of all pages and workers, and runs the steps that decide about them. */
export class Interceptor {
  /** The page of each frame, by the frame's id. */
  readonly #frames = new Map<string, Page>();
  #newFrames = new EventEmitter().setMaxListeners(0);
  #browser: Session;
  #contextFor: (id: string | undefined) => BrowserContext;
  /** The contexts of the last frames and workers, as some requests of a page come after its end. */
  #askers = new Map<string, BrowserContext>();
  /** Patterns of requests to pause, by the module that needs them. Each pause costs half a millisecond. */
  #patterns = new Map<unknown, Pattern[]>([
    // Always, since a document that has loaded unseen can't be checked any more.
    [
      'documents',
      [
        { urlPattern: '*', resourceType: 'Document' },
        { urlPattern: '*', resourceType: 'Document', requestStage: 'Response' },
      ],
    ],
  ]);

  constructor(browser: Session, contextFor: (id: string | undefined) => BrowserContext) {
    this.#browser = browser;
    this.#contextFor = contextFor;
    browser.on('Fetch.requestPaused', (event) => void this.#judge(event));
    this.pauseSchemeRequests();
  }

  /** Pauses requests for custom schemes. To be called again once the application has declared them. */
  pauseSchemeRequests(): void {
    this.pauseRequests('schemes', schemePatterns());
  }

  /** Pauses requests that match the patterns. Replaces the same asker's earlier patterns. */
  pauseRequests(asker: unknown, patterns: Pattern[]): void {
    this.#patterns.set(asker, patterns);
    this.#enable();
  }

  get frames(): ReadonlyMap<string, Page> {
    return this.#frames;
  }

  addFrame(frameId: string, page: Page): void {
    this.#frames.set(frameId, page);
    this.#newFrames.emit(frameId);
  }

  removeFrame(frameId: string): void {
    const context = this.contextOfFrame(frameId);
    if (context) this.#remember(frameId, context);
    this.#frames.delete(frameId);
  }

  /** The browser context of a frame, also after the frame's end. */
  contextOfFrame(frameId: string): BrowserContext | undefined {
    return this.#frames.get(frameId)?.context ?? this.#askers.get(frameId);
  }

  #enable(): void {
    this.#browser.post('Fetch.enable', { patterns: [...this.#patterns.values()].flat() });
  }

  async #judge(event: Paused): Promise<void> {
    const { frameId } = event;
    const known = this.contextOfFrame(frameId) ?? (await this.#contextOfWorker(frameId));
    if (!known) await this.#noticeOf(frameId);
    const page = this.#frames.get(frameId);
    const context = known ?? this.contextOfFrame(frameId) ?? this.#contextFor(undefined);
    this.#remember(frameId, context);
    const request = new PausedRequest(event, page, context, this.#browser);
    for (const step of STEPS) if (await step(request)) return;
    request.continue();
  }

  #remember(asker: string, context: BrowserContext): void {
    this.#askers.set(asker, context);
    const [oldest = ''] = this.#askers.keys();
    if (this.#askers.size > MAX_ASKERS) this.#askers.delete(oldest);
  }

  /**
   * The context of a shared or service worker, whose requests carry the id of its target instead of a frame's. Nothing
   * for a frame.
   */
  async #contextOfWorker(targetId: string): Promise<BrowserContext | undefined> {
    const asked = this.#browser.send('Target.getTargetInfo', { targetId });
    return asked.then(
      ({ targetInfo }) => this.#contextFor(targetInfo.browserContextId),
      () => undefined,
    );
  }

  /** Waits until a page has told of its new frame. Pages handle their events in order, and so perhaps late. */
  async #noticeOf(frameId: string): Promise<void> {
    if (this.contextOfFrame(frameId)) return;
    const signal = AbortSignal.timeout(FRAME_NOTICE_MS);
    await once(this.#newFrames, frameId, { signal }).catch(() => {});
  }
}

/** Replaces Chromium's error about its proxy with the real one, by which pages and the application recognise it. */
function explainFailure(request: PausedRequest): boolean {
  const { responseErrorReason, request: asked } = request.event;
  if (!responseErrorReason) return false;
  const reason = request.context.forwarder.whyUnreachable(asked.url);
  if (reason) request.fail(reason);
  return reason !== undefined;
}

function vetoNavigation(request: PausedRequest): boolean | Promise<boolean> {
  if (request.isResponse || request.event.resourceType !== 'Document') return false;
  if (request.page) return request.page.judge(request);
  // No opener has allowed this window.
  request.fail('Aborted');
  return true;
}
