import type { Protocol } from 'devtools-protocol';
import type { Page } from '../page/page.ts';
import { schemePatterns } from '../session/schemes.ts';
import type { Session } from './devtools.ts';

type Paused = Protocol.Fetch.RequestPausedEvent;
type Changes = Omit<Protocol.Fetch.ContinueRequestRequest, 'requestId'>;
type Answer = Omit<Protocol.Fetch.FulfillRequestRequest, 'requestId'>;

/** A request that stands still until somebody decides about it. */
export class HeldRequest {
  readonly event: Paused;
  /** The page whose frame asks. None for workers, and for a window that nobody allowed. */
  readonly page: Page | undefined;
  #browser: Session;

  constructor(event: Paused, page: Page | undefined, browser: Session) {
    this.event = event;
    this.page = page;
    this.#browser = browser;
  }

  continue(changes?: Changes): void {
    this.#browser.post('Fetch.continueRequest', { requestId: this.event.requestId, ...changes });
  }
  /** Any reason but "Aborted" puts an error page in the place of the old document. */
  fail(errorReason: Protocol.Network.ErrorReason): void {
    this.#browser.post('Fetch.failRequest', { requestId: this.event.requestId, errorReason });
  }
  fulfill(answer: Answer): void {
    this.#browser.post('Fetch.fulfillRequest', { requestId: this.event.requestId, ...answer });
  }
}

/** Decides about a request and says so with true, or leaves it to the next step. */
type Step = (request: HeldRequest) => boolean | Promise<boolean>;

/** The one place where requests of all pages are held, judged and answered. */
export class Interceptor {
  /** The page of each frame, by the frame's id, whatever process shows it. Pages keep it up. */
  readonly frames = new Map<string, Page>();
  /** Answers to hosts that exist only between the shell and its own scripts. */
  #reserved = new Map<string, (request: HeldRequest) => void>();
  #browser: Session;
  #steps: Step[] = [
    (request) => this.#answerReserved(request),
    (request) => vetoNavigation(request),
    (request) => leadToScheme(request),
  ];

  constructor(browser: Session) {
    this.#browser = browser;
    browser.on('Fetch.requestPaused', (event) => void this.#judge(event));
    // On before the first document and never off: one that loads without it stays unseen.
    this.#enable();
  }

  /** Requests to the host are answered here, and nobody else hears of them. */
  reserve(host: string, answer: (request: HeldRequest) => void): void {
    this.#reserved.set(host, answer);
    this.#enable();
  }

  #enable(): void {
    const reserved = [...this.#reserved.keys()].map((host) => ({
      urlPattern: `https://${host}/*`,
    }));
    this.#browser.post('Fetch.enable', {
      patterns: [{ urlPattern: '*', resourceType: 'Document' }, ...schemePatterns(), ...reserved],
    });
  }

  async #judge(event: Paused): Promise<void> {
    const request = new HeldRequest(event, this.frames.get(event.frameId), this.#browser);
    for (const step of this.#steps) if (await step(request)) return;
    request.continue();
  }

  #answerReserved(request: HeldRequest): boolean {
    const answer = this.#reserved.get(new URL(request.event.request.url).host);
    answer?.(request);
    return answer !== undefined;
  }
}

function vetoNavigation(request: HeldRequest): boolean {
  // No page of ours: a window that a link is opening, and that nobody allowed.
  if (request.page?.judgeRequest(request.event)) return false;
  request.fail('Aborted');
  return true;
}

async function leadToScheme(request: HeldRequest): Promise<boolean> {
  const url = await request.page?.addressFor(request.event.request.url);
  if (url) request.continue({ url });
  return url !== undefined;
}
