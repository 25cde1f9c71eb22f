/*
 * Drives one Chromium page over its devtools session and turns the protocol's events into events
 * about navigation, loading, title and closing. The constructor starts making the target at once;
 * commands sent before it exists wait in a queue that runs when the session has been prepared. A
 * navigation is one object that goes from its start, through request and response, to commit or
 * failure, and is found by its loader id. Decisions about navigations, windows and certificates
 * are left to the rules passed in, which the shell's scripts in the page also reach, through a
 * prompt dialog.
 */
import { EventEmitter } from 'node:events';
import type { Protocol } from 'devtools-protocol';
import type { Commands, Session } from './devtools.ts';
import type { BrowserContext, Engine, Target } from './engine.ts';
import { FrameTree, type WebFrameMain } from './frames.ts';
import { netErrorCode } from './netErrors.ts';
import { pageScript, REPORT, SECRET, WORLD } from './pageScripts.ts';
import { addressInApplication, customSchemes } from './schemes.ts';

/**
 * One object serves the whole navigation and is changed in place: a redirect replaces `url`, the
 * response sets `status`, a failure sets `error`. A listener that keeps it from
 * `navigation-started` sees those changes.
 */
export interface Navigation {
  url: string;
  frame: WebFrameMain;
  isMainFrame: boolean;
  isSameDocument: boolean;
  /** Whether the page started it, not the application. */
  byPage: boolean;
  /**
   * Also the id of the document's network request, by which paused requests, responses and
   * failures find their navigation. Empty when a page script merely asks whether it may navigate.
   */
  loaderId: string;
  status?: number;
  /** "net::ERR_…", once the request has failed. */
  error?: string;
}

export interface Failure {
  code: number;
  description: string;
}

export interface WindowRequest {
  url: string;
  frameName: string;
  features: string;
  disposition: 'foreground-tab' | 'new-window' | 'background-tab' | 'default';
}

interface PageEvents {
  'navigation-started': [Navigation];
  committed: [Navigation];
  'moved-within': [Navigation];
  failed: [Navigation, Failure];
  'dom-ready': [];
  loaded: [Navigation];
  loading: [boolean];
  title: [string];
  console: [Protocol.Runtime.ConsoleAPICalledEvent];
  crashed: ['crashed' | 'killed'];
  closed: [];
}

/** Questions that the page waits on: true lets it go on. */
export interface PageRules {
  mayNavigate(navigation: Navigation, redirected: boolean): boolean;
  mayOpen(request: WindowRequest): boolean;
  mayTrust(url: string, error: string): Promise<boolean>;
  /** Where a request to a custom scheme is answered. */
  addressFor(url: string): Promise<string | undefined>;
}

export interface PageDialog {
  type: Protocol.Page.DialogType;
  message: string;
  /**
   * Answering doesn't take the dialog out of `dialogs`; that happens when the protocol reports it
   * closed.
   */
  answer(accept: boolean, text?: string): void;
}

/** Names of certificate errors as the protocol gives them, "net::ERR_CERT_…" included. */
const CANCELLED = 'net::ERR_ABORTED';

/**
 * One real page of Chromium. Turns the protocol's events into what happens to the page, in order,
 * and keeps what must be known at once: address, title, frames, loading.
 */
export class Page extends EventEmitter<PageEvents> {
  readonly frames = new FrameTree();
  readonly dialogs = new Set<PageDialog>();
  url = '';
  title = '';
  crashed = false;
  #engine: Engine;
  #rules: PageRules;
  #target: Target | undefined;
  #windowId: Promise<number> | undefined;
  /** Lasting ids of the document's worlds, by their numbers. */
  #worlds = new Map<number, string>();
  /**
   * Actions for a session that doesn't exist yet. Undefined, not empty, means that the session is
   * there: `use` tells the two states apart by this.
   */
  #waiting: ((session: Session) => void)[] | undefined = [];
  #closed = false;
  #size = { width: 800, height: 600 };
  #zoom = 1;
  /**
   * Navigations under way, by loader id. Commit, failure and refusal each remove theirs, so a
   * later event for the same id is ignored.
   */
  #navigations = new Map<string, Navigation>();
  #committed: Navigation | undefined;
  #loadingFrames = new Set<string>();
  #asked = new Set<string>();
  #openings: WindowRequest[] = [];
  /**
   * Refused certificates by origin, kept so that the cancelled request can be reported with the
   * certificate's error instead of the general one.
   */
  #certificateErrors = new Map<string, string>();

  constructor(engine: Engine, rules: PageRules, context: Promise<BrowserContext>) {
    super();
    this.#engine = engine;
    this.#rules = rules;
    engine.pages.add(this);
    // Nobody awaits the creation. Once the page is closed its failure no longer matters; otherwise
    // it is thrown again and surfaces as an unhandled rejection.
    this.#create(context).catch((error) => {
      if (!this.#closed) throw error;
    });
  }

  get targetId(): string | undefined {
    return this.#target?.id;
  }

  get isLoading(): boolean {
    return this.#loadingFrames.size > 0;
  }

  get isLoadingMainFrame(): boolean {
    return this.#loadingFrames.has(this.targetId ?? '');
  }

  /** Whether the page has asked for a window that hasn't come yet. */
  get opensWindow(): boolean {
    return this.#openings.length > 0;
  }

  async #create(context: Promise<BrowserContext>): Promise<void> {
    const target = await this.#engine.createTarget((await context).id);
    // If `close` came during the wait, it had no target to close, so the late target is closed
    // here and never becomes this page's.
    if (this.#closed) {
      this.#engine.browser.post('Target.closeTarget', { targetId: target.id });
      return;
    }
    this.#target = target;
    this.frames.nameMain(target.id);
    // Listeners come first, since enabling a domain can bring events at once. The queued actions
    // run only after the preparing commands have been posted.
    this.#listen(target.session);
    this.#prepare(target.session);
    this.#applySize();
    const waiting = this.#waiting ?? [];
    this.#waiting = undefined;
    for (const use of waiting) use(target.session);
  }

  /** A new page is held until it knows everything: nothing is inherited, nothing can be added later. */
  #prepare(session: Session): void {
    session.post('Page.enable');
    session.post('Runtime.enable');
    session.post('Network.enable');
    session.post('Security.enable');
    session.post('Security.setOverrideCertificateErrors', { override: true });
    // The binding exists only in the shell's own world; scripts in the page's main world don't
    // find it.
    session.post('Runtime.addBinding', { name: REPORT, executionContextName: WORLD });
    session.post('Page.addScriptToEvaluateOnNewDocument', {
      source: pageScript('opener.page.ts', 'guardOpener', SECRET),
    });
    session.post('Page.addScriptToEvaluateOnNewDocument', {
      source: pageScript('watcher.page.ts', 'watchPage', SECRET, REPORT),
      worldName: WORLD,
    });
    if (customSchemes.size > 0) {
      session.post('Page.addScriptToEvaluateOnNewDocument', {
        source: pageScript('schemes.page.ts', 'leadToSchemes', [...customSchemes]),
      });
    }
    // Must stay last: it releases the page, and a document that started before the scripts were
    // registered would run without them.
    session.post('Runtime.runIfWaitingForDebugger');
  }

  /** Uses the page's session: now, or as soon as the page is there, in the order asked. */
  use(action: (session: Session) => void): void {
    if (this.#waiting) this.#waiting.push(action);
    else if (this.#target) action(this.#target.session);
  }

  send<M extends keyof Commands>(
    method: M,
    ...params: Commands[M]['paramsType']
  ): Promise<Commands[M]['returnType']> {
    return new Promise((resolve, reject) => {
      if (this.#closed) return reject(new Error(`${method}: The page is gone`));
      this.use((session) => session.send(method, ...params).then(resolve, reject));
    });
  }

  post<M extends keyof Commands>(method: M, ...params: Commands[M]['paramsType']): void {
    this.send(method, ...params).catch(() => {});
  }

  setSize(width: number, height: number): void {
    // Chromium refuses an empty page: it keeps its last size.
    if (width < 1 || height < 1) return;
    const size = { width: Math.round(width), height: Math.round(height) };
    if (size.width === this.#size.width && size.height === this.#size.height) return;
    this.#size = size;
    // Without a target the size is only stored, and `#create` applies it later.
    if (this.#target) this.#applySize();
  }

  get zoom(): number {
    return this.#zoom;
  }

  /** A zoomed page is a smaller one with larger pixels. */
  setZoom(zoom: number): void {
    if (zoom === this.#zoom) return;
    this.#zoom = zoom;
    if (this.#target) this.#applySize();
    if (zoom === 1) this.post('Emulation.clearDeviceMetricsOverride');
    else {
      // At zoom 2 an 800 by 600 page gets contents of 400 by 300 and a scale factor of 2. Width
      // and height of 0 override nothing here and leave the size to `#applySize`.
      const deviceScaleFactor = zoom;
      const metrics = { width: 0, height: 0, deviceScaleFactor, mobile: false };
      this.post('Emulation.setDeviceMetricsOverride', metrics);
    }
  }

  #applySize(): void {
    const { browser } = this.#engine;
    // The window is asked for once and the promise kept. Later sizes hang on the same promise, so
    // they are sent in the order of the calls.
    this.#windowId ??= browser
      .send('Browser.getWindowForTarget', { targetId: this.targetId })
      .then(({ windowId }) => windowId);
    // Chromium refuses an empty page.
    const width = Math.max(1, Math.round(this.#size.width / this.#zoom));
    // At zoom 1.5 the initial 800 by 600 becomes 533 by 400. A side of 1 at zoom 3 would round to
    // 0 and is lifted to 1.
    const height = Math.max(1, Math.round(this.#size.height / this.#zoom));
    this.#windowId
      .then((windowId) => browser.post('Browser.setContentsSize', { windowId, width, height }))
      .catch(() => {});
  }

  async evaluate(
    expression: string,
    userGesture = false,
    uniqueContextId?: string,
  ): Promise<unknown> {
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', {
      expression,
      userGesture,
      uniqueContextId,
      awaitPromise: true,
      returnByValue: true,
    });
    if (!exceptionDetails) return result.value;
    const { exception, text } = exceptionDetails;
    // A thrown Error has a description, a thrown plain value such as a string only its value; the
    // protocol's text is the last resort.
    throw new Error(exception?.description ?? String(exception?.value ?? text));
  }

  /** Evaluates in a world that the page can't reach: the same one for the same name. */
  async evaluateIn(worldName: string, expression: string, userGesture = false): Promise<unknown> {
    // The id is read before `send` can queue anything, so the target must exist by now.
    const frameId = this.targetId as string;
    const { executionContextId } = await this.send('Page.createIsolatedWorld', {
      frameId,
      worldName,
    });
    // The next document reuses the number: a late call must fail instead of reaching that one.
    return this.evaluate(expression, userGesture, this.#worlds.get(executionContextId));
  }

  close(): void {
    if (this.#closed) return;
    const targetId = this.targetId;
    if (targetId) this.#engine.browser.post('Target.closeTarget', { targetId });
    this.vanished();
  }

  /** The page is gone, by our wish or its own. */
  vanished(): void {
    if (this.#closed) return;
    // Set before anyone is told, so a listener that calls `close` again returns at once and
    // `closed` is emitted a single time.
    this.#closed = true;
    this.#engine.pages.delete(this);
    this.#target?.session.close('The page is gone');
    this.emit('closed');
    this.frames.clear();
  }

  judgeLinkedWindow(): void {
    const request = this.#openings.shift();
    if (request) this.#rules.mayOpen(request);
  }

  addressFor(url: string): Promise<string | undefined> {
    return this.#rules.addressFor(url);
  }

  async judgeRequest(request: Protocol.Fetch.RequestPausedEvent): Promise<boolean> {
    const {
      networkId,
      redirectedRequestId,
      request: { url },
    } = request;
    const navigation = this.#navigations.get(networkId ?? '');
    if (!navigation) return true;
    navigation.url = addressInApplication(url);
    const redirected = redirectedRequestId !== undefined;
    // The application's own first request needs no permission. A redirect is asked about even
    // then, because it leads to an address that the application didn't name.
    if (!redirected && !navigation.byPage) return true;
    const allowed = this.#rules.mayNavigate(navigation, redirected);
    // Forgotten now, so a failure event that follows the refusal finds no navigation and emits no
    // `failed`.
    if (!allowed) this.#navigations.delete(navigation.loaderId);
    return allowed;
  }

  #listen(session: Session): void {
    session.on('Runtime.executionContextCreated', ({ context }) => {
      this.#worlds.set(context.id, context.uniqueId);
    });
    session.on('Runtime.executionContextsCleared', () => this.#worlds.clear());
    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
      this.frames.attach(frameId, parentFrameId);
    });
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      // A swap only means that another process shows the frame from now on.
      if (reason === 'swap') return;
      // A removed frame may not report that it stopped; left in the set, it would keep the page
      // loading for good.
      this.#stopped(frameId);
      this.frames.detach(frameId);
    });
    session.on('Page.frameRequestedNavigation', ({ frameId, url, disposition }) => {
      if (disposition === 'currentTab') this.#asked.add(frameId);
      else if (disposition === 'newTab') this.#expectWindow(url, 'background-tab');
    });
    session.on('Page.windowOpen', ({ url, windowName, windowFeatures }) => {
      this.#expectWindow(url, 'foreground-tab', windowName, windowFeatures.join(','));
    });
    session.on('Page.frameStartedNavigating', (event) => this.#started(event));
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      const wasLoading = this.isLoading;
      this.#loadingFrames.add(frameId);
      if (!wasLoading) this.emit('loading', true);
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => this.#stopped(frameId));
    session.on('Network.responseReceived', ({ requestId, response }) => {
      const navigation = this.#navigations.get(requestId);
      if (navigation) navigation.status = response.status;
    });
    session.on('Network.loadingFailed', ({ requestId, errorText, canceled }) => {
      this.#requestFailed(requestId, errorText, canceled === true);
    });
    session.on('Page.frameNavigated', ({ frame }) => this.#navigated(frame));
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) =>
      this.#movedWithin(frameId, addressInApplication(url)),
    );
    session.on('Page.domContentEventFired', () => {
      if (this.url) this.emit('dom-ready');
    });
    session.on('Page.loadEventFired', () => {
      // An error page fires a load event as well, but its navigation carries an error and so isn't
      // reported as loaded.
      if (this.#committed && !this.#committed.error) this.emit('loaded', this.#committed);
    });
    session.on('Page.javascriptDialogOpening', (event) => this.#dialog(event));
    session.on('Page.javascriptDialogClosed', () => this.dialogs.clear());
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== REPORT) return;
      this.title = JSON.parse(payload).title;
      this.emit('title', this.title);
    });
    session.on('Runtime.consoleAPICalled', (event) => this.emit('console', event));
    session.on('Security.certificateError', (event) => void this.#certificateError(event));
    session.on('Inspector.targetCrashed', () => {
      this.crashed = true;
      session.fail('The page crashed', false);
      // Cleared without a `loading` event; listeners learn of the end from `crashed`.
      this.#loadingFrames.clear();
      this.emit('crashed', 'crashed');
    });
    session.on('Inspector.targetReloadedAfterCrash', () => {
      this.crashed = false;
    });
  }

  #expectWindow(
    url: string,
    disposition: WindowRequest['disposition'],
    frameName = '',
    features = '',
  ): void {
    this.#openings.push({ url, frameName, features, disposition });
  }

  #started(event: Protocol.Page.FrameStartedNavigatingEvent): void {
    const { frameId, loaderId, navigationType } = event;
    const frame = this.frames.get(frameId);
    if (!frame) return;
    // `byPage` reads the frame's mark and removes it in one step, since `delete` tells whether the
    // id was there. The mark thus counts for one navigation.
    const navigation: Navigation = {
      url: addressInApplication(event.url),
      frame,
      loaderId,
      isMainFrame: this.frames.isMain(frameId),
      isSameDocument: navigationType === 'sameDocument' || navigationType === 'historySameDocument',
      byPage: this.#asked.delete(frameId),
    };
    // A move within the document makes no request and no commit, so an entry for it would stay in
    // the map.
    if (!navigation.isSameDocument) this.#navigations.set(loaderId, navigation);
    this.emit('navigation-started', navigation);
  }

  #stopped(frameId: string): void {
    // `delete` is false for a frame that wasn't loading, so a second stop of the same frame
    // doesn't emit `loading` again.
    if (this.#loadingFrames.delete(frameId) && !this.isLoading) this.emit('loading', false);
  }

  #requestFailed(requestId: string, errorText: string, cancelled: boolean): void {
    const navigation = this.#navigations.get(requestId);
    if (!navigation) return;
    const certificateError = this.#certificateErrors.get(new URL(navigation.url).origin);
    // Stored even when the method returns just below: the error page that commits next takes its
    // reason from here, in `#navigated`.
    navigation.error = certificateError ?? errorText;
    // A refused certificate ends like a cancelled load; any other error still commits its page.
    if (!cancelled && !certificateError) return;
    this.#navigations.delete(requestId);
    this.#fail(navigation, navigation.error);
  }

  #fail(navigation: Navigation, errorText: string): void {
    const description = errorText.replace(/^net::/, '');
    this.emit('failed', navigation, { code: netErrorCode(description), description });
  }

  #navigated(frame: Protocol.Page.Frame): void {
    frame.url = addressInApplication(frame.url);
    this.frames.navigated(frame);
    const navigation = this.#navigations.get(frame.loaderId);
    this.#navigations.delete(frame.loaderId);
    if (!navigation) return;
    const failed = frame.unreachableUrl !== undefined;
    if (navigation.isMainFrame) {
      // Drops the entry of the initial blank page, so that history begins with the first document
      // that was navigated to.
      if (!this.#committed) this.post('Page.resetNavigationHistory');
      this.#committed = navigation;
      this.url = failed ? 'chrome-error://chromewebdata/' : frame.url + (frame.urlFragment ?? '');
      this.title = '';
    }
    // The protocol gives the fragment apart: `/a` and `#b` make `/a#b`. After a failure the page's
    // `url` names the error page, while the navigation keeps the address that couldn't be reached.
    navigation.url = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? '');
    if (failed) this.#fail(navigation, navigation.error ?? 'net::ERR_FAILED');
    else this.emit('committed', navigation);
  }

  #movedWithin(frameId: string, url: string): void {
    const frame = this.frames.get(frameId);
    if (!frame) return;
    this.frames.movedWithin(frameId, url);
    const isMainFrame = this.frames.isMain(frameId);
    if (isMainFrame) this.url = url;
    const loaderId = this.#committed?.loaderId ?? '';
    const byPage = true;
    this.emit('moved-within', { url, frame, isMainFrame, isSameDocument: true, byPage, loaderId });
  }

  #dialog({ type, message }: Protocol.Page.JavascriptDialogOpeningEvent): void {
    const answer = (accept: boolean, promptText?: string) =>
      this.post('Page.handleJavaScriptDialog', { accept, promptText });
    // Text that begins with the secret is a question from the shell's scripts, not a dialog to
    // show. The asking script stands still until the dialog is handled, so it gets the answer
    // synchronously, as the prompt's text.
    if (!message.startsWith(SECRET)) {
      this.dialogs.add({ type, message, answer });
      return;
    }
    const question = JSON.parse(message.slice(SECRET.length));
    answer(true, this.#answer(question) ? 'yes' : 'no');
  }

  #answer(
    question: { open: string; name: string; features: string } | { navigate: string },
  ): boolean {
    if ('open' in question) {
      const { open: url, name: frameName, features } = question;
      const disposition = features ? 'new-window' : 'foreground-tab';
      const allowed = this.#rules.mayOpen({ url, frameName, features, disposition });
      return allowed;
    }
    // The question comes without a loader id, and nothing is entered in `#navigations` for it.
    const navigation = { url: question.navigate, frame: this.frames.main, loaderId: '' };
    return this.#rules.mayNavigate(
      { ...navigation, isMainFrame: true, isSameDocument: false, byPage: true },
      false,
    );
  }

  async #certificateError(event: Protocol.Security.CertificateErrorEvent): Promise<void> {
    const { eventId, errorType, requestURL } = event;
    const { origin } = new URL(requestURL);
    const trusted = await this.#rules.mayTrust(requestURL, errorType);
    // Settled before the command below is posted, because the cancelled request's failure looks
    // here for its reason. An origin keeps its latest verdict, so an accepted certificate wipes an
    // earlier refusal.
    if (trusted) this.#certificateErrors.delete(origin);
    else this.#certificateErrors.set(origin, errorType);
    const action = trusted ? 'continue' : 'cancel';
    this.post('Security.handleCertificateError', { eventId, action });
  }
}

export { CANCELLED };
