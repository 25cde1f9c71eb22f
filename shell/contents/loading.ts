import { CRASHED } from '../engine/devtools.ts';
import { addressInEngine } from '../engine/schemeAddresses.ts';
import { type Offered, preventable } from '../offered.ts';
import { FrameTree } from '../page/frames.ts';
import type { Failure, Navigation } from '../page/navigations.ts';
import type { Page } from '../page/page.ts';
import type { Worlds } from '../page/worlds.ts';
import { startupMark } from '../startup.ts';
import { guarded } from '../state.ts';

type Started = Awaited<ReturnType<Page['navigate']>>;

interface PendingLoad {
  url: string;
  start(): Promise<Started | undefined>;
  loaderId?: string;
  /** Whether its start has been told. */
  hasBegun?: boolean;
  /** Whether a document has come of it, be it the engine's own about a failure. */
  hasDocument?: boolean;
  failure?: Failure;
  resolve(): void;
  reject(error: Error): void;
}

/** The engine's own viewer of PDFs gets its frame without a request that could be held. */
const VIEWER = /^chrome-extension:/;

const ABORTED: Failure = { code: -3, description: 'ERR_ABORTED' };
const FAILED: Failure = { code: -2, description: 'ERR_FAILED' };
const INVALID: Failure = { code: -300, description: 'ERR_INVALID_URL' };

/** What the contents load, and the events that tell of it. */
export class Loading {
  #contents: Offered;
  #page: Page;
  #load: PendingLoad | undefined;
  #idle = Promise.withResolvers<void>();
  /** Whether the application hears of a load amid the engine's work on it, when none may begin. */
  #isAmidLoad = false;
  /** Reloads that the engine hasn't begun yet. As in Electron they count at once. */
  #coming = 0;

  constructor(contents: Offered, page: Page) {
    this.#contents = contents;
    this.#page = page;
    this.#listen();
  }

  /** An address that the application loads stands for the contents before its document has come. */
  get url(): string {
    const load = this.#load?.hasDocument ? undefined : this.#load;
    const { url, firstUrl } = this.#page.navigations;
    return (load && URL.parse(load.url)?.href) || url || firstUrl;
  }

  get isLoading(): boolean {
    return this.#isAwaited || this.#page.navigations.isLoading;
  }
  get isLoadingMainFrame(): boolean {
    return this.#isAwaited || this.#page.navigations.isLoadingMainFrame;
  }
  /** Whether the next document of the main frame has yet to come. */
  get isWaitingForResponse(): boolean {
    const isAsked = this.#load !== undefined && !this.#load.hasDocument;
    return isAsked || this.#coming > 0 || this.#page.navigations.isNavigatingMainFrame;
  }
  get #isAwaited(): boolean {
    return this.#load !== undefined || this.#coming > 0;
  }

  reload(ignoreCache: boolean): void {
    // While the first document is on its way there is none to reload, and Chromium may crash.
    if (!this.#page.navigations.url) return;
    this.#coming += 1;
    const begun = () =>
      this.#page.sessions.order.run(() => {
        this.#coming -= 1;
        if (!this.isLoadingMainFrame) this.#wake();
      });
    this.#page.send('Page.reload', { ignoreCache }).then(begun, begun);
  }

  /** Runs scripts of the application in the document that they are meant for: they wait for it. */
  async runScripts(scripts: string[], settings: Parameters<Worlds['run']>[2]): Promise<unknown> {
    const { navigations, worlds, frames } = this.#page;
    while (!navigations.url || this.isLoadingMainFrame) await this.#idle.promise;
    try {
      return await worlds.run(frames.main, scripts, settings);
    } catch (error) {
      await this.#page.untilCrashIsReported();
      throw error;
    }
  }

  load(url: string, { httpReferrer }: Electron.LoadURLOptions = {}): Promise<void> {
    if (url.startsWith('http')) startupMark('server');
    const referrer = typeof httpReferrer === 'string' ? httpReferrer : httpReferrer?.url;
    return this.begin(url, () => this.#page.navigate(addressInEngine(url), referrer));
  }

  /** Follows a load that the application has asked for, from its start to its end. */
  begin(url: string, start: () => Promise<Started | undefined>): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    // Nobody has to wait for a load.
    promise.catch(() => {});
    if (this.#isAmidLoad) {
      this.#emitFailure(FAILED, url, true);
      reject(toError(FAILED, url));
      return promise;
    }
    this.#fail(ABORTED, this.#load, url);
    this.#load = { url, start, resolve, reject };
    this.#start(this.#load);
    return promise;
  }

  #start(load: PendingLoad): void {
    load.start().then(
      (started) => {
        if (!started) return;
        load.loaderId = started.loaderId;
        // Only a changed fragment: the document stays, and nothing further will load.
        if (!started.loaderId && !started.errorText) this.#finish(load);
        if (started.errorText) this.#noteRefusal(load);
      },
      ({ message }: Error) => {
        // A crash is told in its turn.
        if (load !== this.#load || message.endsWith(CRASHED)) return;
        this.#emitFailure(INVALID, load.url, true);
        this.#fail(INVALID, load);
      },
    );
  }

  /** Whether the application lets a page, or a server by its redirect, go there. */
  mayNavigate(navigation: Navigation, redirected: boolean): boolean {
    if (redirected) {
      const allowed = this.#emitNavigation('will-redirect', navigation);
      if (allowed) {
        this.#amidLoad(() => this.#emitNavigation('did-redirect-navigation', navigation));
      }
      return allowed;
    }
    if (!this.#emitNavigation('will-frame-navigate', navigation)) return false;
    return !navigation.isMainFrame || this.#emitNavigation('will-navigate', navigation);
  }

  #listen(): void {
    const contents = this.#contents;
    const { navigations } = this.#page;
    navigations.on('loading', (loading) => {
      if (loading) return this.#amidLoad(() => contents.emit('did-start-loading'));
      const load = this.#load;
      const isUndecided = load?.hasBegun && !load.hasDocument && !load.failure;
      if (isUndecided && this.#page.takeAcceptedCertificate(load.url)) {
        // After a crash the engine drops the first page whose certificate it was told to accept.
        load.hasBegun = false;
        return this.#start(load);
      }
      // A load that neither came nor failed was given up, or became a download.
      if (load?.hasBegun) this.#fail(load.failure ?? (load.hasDocument ? ABORTED : FAILED));
      contents.emit('did-stop-loading');
      this.#wake();
    });
    navigations.on('started', (navigation) => {
      this.#noteStart(navigation);
      this.#emitNavigation('did-start-navigation', navigation);
      const { url, initiator } = navigation;
      // A new window has no document yet that would ask before it shows one that its opener has made.
      const isFirstBlob = initiator !== null && !navigations.url && url.startsWith('blob:');
      const isUnasked = isFirstBlob || VIEWER.test(url);
      if (isUnasked && !this.mayNavigate(navigation, false)) {
        this.#page.sessions.of(FrameTree.upFrom(navigation.frame))?.post('Page.stopLoading');
      }
    });
    navigations.on('committed', ({ url, status = 0, isMainFrame, loaderId }) => {
      if (this.#load?.loaderId === loaderId) this.#load.hasDocument = true;
      contents.emit('did-frame-navigate', {}, url, status, '', isMainFrame, 0, 0);
      if (isMainFrame) contents.emit('did-navigate', {}, url, status, '');
    });
    navigations.on('moved-within', ({ url, isMainFrame }) => {
      contents.emit('did-navigate-in-page', {}, url, isMainFrame, 0, 0);
    });
    navigations.on('dom-ready', () => contents.emit('dom-ready', {}));
    navigations.on('frame-loaded', () => {
      contents.emit('did-frame-finish-load', {}, false, 0, 0);
    });
    navigations.on('loaded', ({ loaderId }) => {
      contents.emit('did-frame-finish-load', {}, true, 0, 0);
      contents.emit('did-finish-load');
      if (navigations.url.startsWith('http')) startupMark('page');
      const load = this.#load;
      if (load?.loaderId !== loaderId) return;
      if (load.failure) this.#fail(load.failure);
      else this.#finish();
    });
    navigations.on('failed', ({ url, isMainFrame, loaderId }, failure) => {
      // The page that tells of it is still to come.
      if (this.#load?.loaderId === loaderId) {
        Object.assign(this.#load, { failure, hasDocument: true });
      }
      this.#emitFailure(failure, url, isMainFrame);
    });
    for (const end of ['crashed', 'closed'] as const) {
      this.#page.on(end, () => this.#fail(this.#load?.failure ?? FAILED));
    }
  }

  #noteStart({ isMainFrame, isSameDocument, initiator, url, loaderId }: Navigation): void {
    const load = this.#load;
    if (!load || !isMainFrame || isSameDocument) return;
    if (load.hasBegun && load.loaderId !== loaderId) return this.#fail(ABORTED, load, url);
    // The protocol's own answer may come later than the end.
    if (!initiator && sameAddress(load.url, url)) load.loaderId = loaderId;
    load.hasBegun = load.loaderId === loaderId;
  }

  /** The engine tells of no load that it won't even begin. */
  #noteRefusal(load: PendingLoad): void {
    this.#page.sessions.order.run(() => {
      if (!this.#page.navigations.isLoading) this.#fail(load.failure ?? FAILED, load);
    });
  }

  #finish(load = this.#load): void {
    if (!load || load !== this.#load) return;
    this.#load = undefined;
    load.resolve();
    this.#wake();
  }

  /** A load that another one has replaced names the address of that one, as in Electron. */
  #fail(failure: Failure, load = this.#load, url = load?.url): void {
    if (!load || load !== this.#load) return;
    this.#load = undefined;
    load.reject(toError(failure, url));
    this.#wake();
  }

  #amidLoad(tell: () => void): void {
    this.#isAmidLoad = true;
    guarded(tell);
    this.#isAmidLoad = false;
  }

  #wake(): void {
    this.#idle.resolve();
    this.#idle = Promise.withResolvers();
  }

  #emitFailure({ code, description }: Failure, url: string, isMainFrame: boolean): void {
    this.#contents.emit('did-fail-load', {}, code, description, url, isMainFrame, 0, 0);
  }

  #emitNavigation(event: string, navigation: Navigation): boolean {
    const { url, isMainFrame, isSameDocument, frame, initiator } = navigation;
    // Gone since it asked: nobody hears of it any more.
    if (!FrameTree.has(frame)) return false;
    const details = Object.assign(preventable(), {
      url,
      isMainFrame,
      isSameDocument,
      frame,
      initiator,
    });
    this.#contents.emit(event, details, url, isSameDocument, isMainFrame, 0, 0);
    return !details.defaultPrevented;
  }
}

const sameAddress = (a: string, b: string) => a === b || URL.parse(a)?.href === URL.parse(b)?.href;

function toError({ code, description }: Failure, url = ''): Error {
  const error = new Error(`${description} (${code}) loading '${url}'`);
  return Object.assign(error, { errno: code, code: description, url });
}
