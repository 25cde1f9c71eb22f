import { type ElectronObject, preventable } from '../electronObject.ts';
import { CRASHED } from '../engine/devtools.ts';
import { addressInEngine } from '../engine/schemeAddresses.ts';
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
  /** What `start` has returned last. Chromium may drop a load, which is then started again. */
  attempt?: Promise<Started | undefined>;
  loaderId?: string;
  /** Whether `did-start-navigation` has been emitted. */
  hasBegun?: boolean;
  /** Whether a document has arrived, which may be an error page. */
  hasDocument?: boolean;
  failure?: Failure;
  resolve(): void;
  reject(error: Error): void;
}

/** Chromium's PDF viewer loads in its frame without a request that could be paused. */
const PDF_VIEWER = /^chrome-extension:/;

const ABORTED: Failure = { code: -3, description: 'ERR_ABORTED' };
const FAILED: Failure = { code: -2, description: 'ERR_FAILED' };
const INVALID: Failure = { code: -300, description: 'ERR_INVALID_URL' };

/** The loads of a page that the application has started, and the events of all its navigations. */
export class Loading {
  #contents: ElectronObject;
  #page: Page;
  #load: PendingLoad | undefined;
  #idle = Promise.withResolvers<void>();
  /** Whether an event is being emitted during which Electron allows no new load. */
  #isAmidLoad = false;
  /** Number of reloads that Chromium hasn't started yet. As in Electron, the page counts as loading. */
  #pendingReloads = 0;

  constructor(contents: ElectronObject, page: Page) {
    this.#contents = contents;
    this.#page = page;
    this.#listen();
  }

  /** The page's address. An address that the application loads counts before its document has arrived. */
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
  /** Whether the next document of the main frame hasn't arrived yet. */
  get isWaitingForResponse(): boolean {
    const isAsked = this.#load !== undefined && !this.#load.hasDocument;
    return isAsked || this.#pendingReloads > 0 || this.#page.navigations.isNavigatingMainFrame;
  }
  get #isAwaited(): boolean {
    return this.#load !== undefined || this.#pendingReloads > 0;
  }

  reload(ignoreCache: boolean): void {
    // Before the first document there is nothing to reload, and Chromium may crash.
    if (!this.#page.navigations.url) return;
    this.#pendingReloads += 1;
    const begun = () =>
      this.#page.sessions.order.run(() => {
        this.#pendingReloads -= 1;
        if (!this.isLoadingMainFrame) this.#wake();
      });
    this.#page.send('Page.reload', { ignoreCache }).then(begun, begun);
  }

  /** Runs scripts of the application, once the page has loaded. */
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

  /** Starts a load of the application. The promise settles when the load has ended. */
  begin(url: string, start: () => Promise<Started | undefined>): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    // The application may ignore the promise.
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
    const attempt = load.start();
    load.attempt = attempt;
    attempt.then(
      (started) => {
        if (!started || load.attempt !== attempt) return;
        load.loaderId = started.loaderId;
        // Only the fragment has changed, so no document will load.
        if (!started.loaderId && !started.errorText) this.#finish(load);
        if (started.errorText) this.#noteRefusal(load);
      },
      ({ message }: Error) => {
        // `crashed` below reports a crash, in order with other events.
        if (load !== this.#load || message.endsWith(CRASHED)) return;
        this.#emitFailure(INVALID, load.url, true);
        this.#fail(INVALID, load);
      },
    );
  }

  /** Asks the application whether a page, or a redirect of a server, may navigate. */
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
        // After a crash, Chromium drops the first page whose certificate it was told to accept.
        load.hasBegun = false;
        return this.#start(load);
      }
      // A load that has neither arrived nor failed was cancelled, or became a download.
      if (load?.hasBegun) this.#fail(load.failure ?? (load.hasDocument ? ABORTED : FAILED));
      contents.emit('did-stop-loading');
      this.#wake();
    });
    navigations.on('started', (navigation) => {
      this.#noteStart(navigation);
      this.#emitNavigation('did-start-navigation', navigation);
      const { url, initiator } = navigation;
      // In a new window no script of the shell has run that would have asked about an address without a request.
      const isFirstBlob = initiator !== null && !navigations.url && url.startsWith('blob:');
      const isUnasked = isFirstBlob || PDF_VIEWER.test(url);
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
      // The error page still has to load.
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
    // The answer to the load command may come after the load's end.
    if (!initiator && sameAddress(load.url, url)) load.loaderId = loaderId;
    load.hasBegun = load.loaderId === loaderId;
  }

  /** There are no events for a load that Chromium refuses at once. */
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

  /** As in Electron, the error of a replaced load names the address that has replaced it. */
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
    // The frame is gone meanwhile, so the event is dropped.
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
