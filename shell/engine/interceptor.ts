import type { Protocol } from 'devtools-protocol';
import type { Page } from '../page/page.ts';
import type { Session } from './devtools.ts';
import type { BrowserContext } from './engine.ts';
import { schemePatterns } from './schemeAddresses.ts';

type Paused = Protocol.Fetch.RequestPausedEvent;
type Pattern = Protocol.Fetch.RequestPattern;
type Changes<T> = Omit<T, 'requestId'>;

/** True of the body as it was sent only. */
const ENCODING = /^content-(encoding|length)$/i;

/** A request that stands still until somebody decides about it. */
export class HeldRequest {
  readonly event: Paused;
  /** The page whose frame asks. None for workers, and for a window that nobody allowed. */
  readonly page: Page | undefined;
  readonly context: BrowserContext;
  #browser: Session;

  constructor(event: Paused, page: Page | undefined, context: BrowserContext, browser: Session) {
    this.event = event;
    this.page = page;
    this.context = context;
    this.#browser = browser;
  }

  /** Whether the server has answered: each request may be held once before that and once after. */
  get isAnswered(): boolean {
    const { responseStatusCode, responseErrorReason } = this.event;
    return responseStatusCode !== undefined || responseErrorReason !== undefined;
  }

  continue(changes?: Changes<Protocol.Fetch.ContinueRequestRequest>): void {
    this.#browser.post('Fetch.continueRequest', { ...changes, requestId: this.event.requestId });
  }
  continueResponse(changes?: Changes<Protocol.Fetch.ContinueResponseRequest>): void {
    this.#browser.post('Fetch.continueResponse', { ...changes, requestId: this.event.requestId });
  }
  fulfill(answer: Changes<Protocol.Fetch.FulfillRequestRequest>): void {
    const { requestId } = this.event;
    // An answer may be too long for the engine.
    const fail = () => this.fail('Failed');
    this.#browser.send('Fetch.fulfillRequest', { ...answer, requestId }).catch(fail);
  }
  /** Gives the server's document under other headers, as if it had come so. */
  async replace(answer: Changes<Protocol.Fetch.FulfillRequestRequest>): Promise<void> {
    const { requestId } = this.event;
    try {
      const received = await this.#browser.send('Fetch.getResponseBody', { requestId });
      const { body, base64Encoded } = received;
      const responseHeaders = answer.responseHeaders?.filter(({ name }) => !ENCODING.test(name));
      const text = base64Encoded ? body : Buffer.from(body).toString('base64');
      this.fulfill({ ...answer, responseHeaders, body: text });
    } catch {
      // The page has moved on meanwhile, or its renderer has gone.
      this.fail('Aborted');
    }
  }
  /** Any reason but "Aborted" puts an error page in the place of the old document. */
  fail(errorReason: Protocol.Network.ErrorReason): void {
    this.#browser.post('Fetch.failRequest', { errorReason, requestId: this.event.requestId });
  }
}

/** Decides about a request and says so with true, or leaves it to the next step. */
export type Step = (request: HeldRequest) => boolean | Promise<boolean>;

const STEPS: Step[] = [
  explainFailure,
  vetoNavigation,
  (request) => request.context.judge?.(request) ?? false,
];
const MAX_ASKERS = 1000;

/** The one place where requests of all pages and workers are held, judged and answered. */
export class Interceptor {
  /** The page of each frame, by the frame's id, whatever process shows it. Pages keep it up. */
  readonly frames = new Map<string, Page>();
  #browser: Session;
  #contextFor: (id: string | undefined) => BrowserContext;
  /** Of those that asked last, since the last words of a page come when it is gone. */
  #askers = new Map<string, BrowserContext>();
  /** What is held, by who asked for it: each request that stops here costs half a millisecond. */
  #patterns = new Map<unknown, Pattern[]>([
    // Never without: a document that loads unseen stays so.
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
    this.holdSchemes();
  }

  /** Called again once the application has declared its schemes. */
  holdSchemes(): void {
    this.hold('schemes', schemePatterns());
  }

  /** Holds requests like these from now on, until the same asker wants others or none. */
  hold(asker: unknown, patterns: Pattern[]): void {
    this.#patterns.set(asker, patterns);
    this.#enable();
  }

  /** Known of every frame that has asked for anything, also when it is gone. */
  contextOfFrame(frameId: string): BrowserContext | undefined {
    return this.frames.get(frameId)?.context ?? this.#askers.get(frameId);
  }

  #enable(): void {
    this.#browser.post('Fetch.enable', { patterns: [...this.#patterns.values()].flat() });
  }

  async #judge(event: Paused): Promise<void> {
    const page = this.frames.get(event.frameId);
    const context = page?.context ?? (await this.#contextOf(event.frameId));
    this.#remember(event.frameId, context);
    const request = new HeldRequest(event, page, context, this.#browser);
    for (const step of STEPS) if (await step(request)) return;
    request.continue();
  }

  #remember(asker: string, context: BrowserContext): void {
    this.#askers.set(asker, context);
    const [oldest = ''] = this.#askers.keys();
    if (this.#askers.size > MAX_ASKERS) this.#askers.delete(oldest);
  }

  /** Shared and service workers have no frame: their requests carry their own target's id. */
  async #contextOf(targetId: string): Promise<BrowserContext> {
    const known = this.#askers.get(targetId);
    if (known) return known;
    const asked = this.#browser.send('Target.getTargetInfo', { targetId });
    const id = await asked.then(
      ({ targetInfo }) => targetInfo.browserContextId,
      () => undefined,
    );
    return this.#contextFor(id);
  }
}

/** Gives an unreachable server its real error, by which pages and the application know it. */
function explainFailure(request: HeldRequest): boolean {
  const { responseErrorReason, request: asked } = request.event;
  if (!responseErrorReason) return false;
  const reason = request.context.forwarder.whyUnreachable(asked.url);
  if (reason) request.fail(reason);
  return reason !== undefined;
}

function vetoNavigation(request: HeldRequest): boolean | Promise<boolean> {
  if (request.isAnswered || request.event.resourceType !== 'Document') return false;
  if (request.page) return request.page.judge(request);
  // No page of ours: a window that a link is opening, and that nobody allowed.
  request.fail('Aborted');
  return true;
}
