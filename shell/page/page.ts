import { EventEmitter, once } from 'node:events';
import { setTimeout } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { CAPTURED_TITLE } from '../engine/chromium.ts';
import type { Commands, Session } from '../engine/devtools.ts';
import type { BrowserContext, Engine, Target } from '../engine/engine.ts';
import type { PausedRequest } from '../engine/interceptor.ts';
import { addressInApplication, customSchemes } from '../engine/schemeAddresses.ts';
import { later } from '../state.ts';
import { FrameTree } from './frames.ts';
import { type Navigation, Navigations } from './navigations.ts';
import { NOWHERE } from './nowhere.ts';
import { Openings, type WindowRequest } from './openings.ts';
import { pageScript, REPORT_BINDING, SHELL_WORLD } from './pageScripts.ts';
import { Questions } from './questions.ts';
import { PageSessions } from './sessions.ts';
import { PageSurface } from './surface.ts';
import { Worlds } from './worlds.ts';

/** Longest wait for the new renderer process of a crashed page. After that its next load is tried all the same. */
const MAX_REVIVAL_MS = 5_000;

/** Chromium's error if a page that waits for its next document shall crash. */
const STILL_NAVIGATING = 'Page has pending navigations, not killing';

interface PageEvents {
  /** Commands that are sent now still come before the page's first navigation. */
  resuming: [];
  title: [string];
  icons: [string[]];
  crashed: ['crashed' | 'killed'];
  fullscreen: [boolean];
  'overrides-lost': [];
  closed: [];
}

/** A window that a page has opened. It is paused until `resume`. */
export interface OpenedWindow {
  target: Target;
  context: BrowserContext;
}

/** Decisions of the application that the page waits for. */
export interface PageRules {
  readonly contents: Electron.WebContents;
  mayNavigate(navigation: Navigation, redirected: boolean): boolean;
  mayOpen(request: WindowRequest): boolean;
  /** Shows an allowed window: the one that Chromium has opened, or a new one. */
  open(request: WindowRequest, window?: OpenedWindow): void;
  /** Asks the application when the page's `beforeunload` wants to stay. */
  mayLeave(): boolean;
  mayTrust(url: string, error: string): Promise<boolean>;
}

/** A real page of Chromium, with the state that the application reads synchronously. */
export class Page extends EventEmitter<PageEvents> {
  readonly sessions = new PageSessions();
  readonly frames = new FrameTree(this.sessions, {
    entered: (id) => this.#engine.interceptor.addFrame(id, this),
    left: (id) => {
      this.#engine.interceptor.removeFrame(id);
      this.navigations.frameLeft(id);
    },
  });
  readonly navigations = new Navigations(this.frames, this.sessions);
  readonly worlds = new Worlds(this.sessions);
  readonly questions = new Questions(this.sessions, this.frames);
  readonly surface: PageSurface;
  title = '';
  crashed = false;
  isFullscreen = false;
  /**
   * Whether the script that has opened this page is still waiting for it. Its renderer process can't be paused again
   * meanwhile.
   */
  holdsOpener = false;
  /** Undefined until the context has been created. */
  context: BrowserContext | undefined;
  #engine: Engine;
  #rules: PageRules;
  #target: Target | undefined;
  #opened = Promise.withResolvers<void>();
  #prepared: Promise<unknown> = this.#opened.promise;
  #waiting: ((session: Session) => void)[] | undefined = [];
  #closed = false;
  /** Whether the page is closing. It may still refuse. */
  #isLeaving = false;
  /** Resolves when a crashed page has a new renderer process, or closes. */
  #revival: PromiseWithResolvers<void> | undefined;
  #recovery: Promise<void> | undefined;
  #accepted: string | undefined;
  /** Resolves at the next crash. */
  #crash = Promise.withResolvers<void>();
  /** Number of crashes that the page's session has seen, and that the application has been told of. */
  #crashes = { seen: 0, told: 0 };
  #openings = new Openings(this.sessions, this.frames, this.questions, (request) =>
    this.#rules.mayOpen(request),
  );

  /** Creates a page, or adopts one that another page has opened and that stays paused until `resume`. */
  constructor(engine: Engine, rules: PageRules, from: Promise<BrowserContext> | OpenedWindow) {
    super();
    // One listener for each call that waits while the page is crashed.
    this.setMaxListeners(0);
    this.#engine = engine;
    this.surface = new PageSurface(this, engine.browser);
    this.#rules = rules;
    engine.pages.add(this);
    this.sessions.prepare((session, isPage) => this.#prepare(session, isPage));
    this.#follow();
    if ('target' in from) {
      this.holdsOpener = true;
      this.context = from.context;
      this.#adopt(from.target);
      return;
    }
    this.#create(from).catch((error) => {
      if (!this.#closed) throw error;
    });
  }

  get contents(): Electron.WebContents {
    return this.#rules.contents;
  }

  get targetId(): string | undefined {
    return this.#target?.id;
  }

  /** Whether the page has requested a window that hasn't opened yet. */
  get opensWindow(): boolean {
    return !this.#openings.isEmpty;
  }

  async #create(context: Promise<BrowserContext>): Promise<void> {
    this.context = await context;
    const target = await this.#engine.createTarget(this.context.id);
    if (this.#isLeaving) {
      this.#engine.browser.post('Target.closeTarget', { targetId: target.id });
      return;
    }
    this.#adopt(target);
    await this.#resume(target.session);
  }

  #adopt(target: Target): void {
    this.#target = target;
    this.frames.nameMain(target.id);
    this.sessions.open(target.session);
    this.surface.open();
    const waiting = this.#waiting ?? [];
    this.#waiting = undefined;
    for (const use of waiting) use(target.session);
  }

  async #resume(session: Session): Promise<void> {
    this.emit('resuming');
    session.post('Runtime.runIfWaitingForDebugger');
    this.holdsOpener = false;
    // Answered once the page has handled all commands above, or is gone.
    await session.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    this.#opened.resolve();
  }

  /** Lets a page run that another page has opened. */
  resume(url: string): void {
    const { page } = this.sessions;
    if (!page) return;
    if (url === 'about:blank') this.navigations.url = url;
    // Without this the first document would reuse the global object of the blank one, and the shell's scripts
    // wouldn't run.
    else page.post('Runtime.evaluate', { expression: 'document.open();document.close()' });
    // The page may close at any moment.
    this.#resume(page).catch(() => {});
  }

  #prepare(session: Session, isPage: boolean): void {
    session.post('Page.enable');
    session.post('Runtime.enable');
    // By default, Chromium would keep the bodies of all requests and responses for this session.
    session.post('Network.enable', { maxPostDataSize: 1, maxTotalBufferSize: 0 });
    session.post('Runtime.addBinding', { name: REPORT_BINDING, executionContextName: SHELL_WORLD });
    void session.addScript(pageScript('opener.page.ts', 'guardOpener'));
    void session.addScript(pageScript('fullscreen.page.ts', 'announceFullscreen'));
    void session.addScript(pageScript('../engine/bodyLimit.page.ts', 'limitBodies'));
    void session.addScript(pageScript('watcher.page.ts', 'watchPage', REPORT_BINDING), SHELL_WORLD);
    if (customSchemes.size > 0) {
      const schemes = [...customSchemes];
      void session.addScript(
        pageScript('../session/schemes.page.ts', 'redirectCustomSchemes', schemes),
      );
    }
    if (!isPage) return;
    session.post('Security.enable');
    session.post('Security.setOverrideCertificateErrors', { override: true });
    session.on('Security.certificateError', (event) => void this.#certificateError(event));
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== REPORT_BINDING || this.navigations.placeholderDocument !== undefined) return;
      const { title, icons, isFullscreen, scroll } = JSON.parse(payload);
      if (isFullscreen !== undefined) return this.#fullscreenChanged(isFullscreen);
      if (scroll) return this.navigations.history.scrolled(scroll);
      // Electron shows an empty page after a failure.
      if (this.navigations.showsErrorPage) return;
      if (icons) return void this.emit('icons', icons);
      // The shell sets this title for a moment, and then the old one again.
      if (title === CAPTURED_TITLE || title === this.title) return;
      this.title = title;
      this.emit('title', title);
    });
    session.on('Inspector.targetCrashed', () => {
      this.#crashes.seen += 1;
      this.crashed = true;
      this.#revival ??= Promise.withResolvers();
      this.#crash.resolve();
      this.#crash = Promise.withResolvers();
      // The page has crashed in its `beforeunload`.
      if (this.#isLeaving) this.close();
    });
    session.on('Inspector.targetReloadedAfterCrash', () => {
      this.crashed = false;
      this.#revived();
    });
  }

  #fullscreenChanged(isFullscreen: boolean): void {
    this.surface.isFullscreen = isFullscreen;
    // Unchanged if the request was refused.
    if (isFullscreen === this.isFullscreen) return;
    this.isFullscreen = isFullscreen;
    this.emit('fullscreen', isFullscreen);
  }

  #follow(): void {
    const arrived = ({ isMainFrame }: Navigation) => {
      if (!isMainFrame) return;
      this.title = '';
      this.#fullscreenChanged(false);
    };
    this.navigations.on('committed', arrived);
    this.navigations.on('failed', (navigation) => {
      if (this.navigations.showsErrorPage) arrived(navigation);
    });
    this.questions.answer('fullscreen', () => {
      this.surface.isFullscreen = true;
    });
    this.on('title', (title) => this.navigations.history.retitle(title));
    this.questions.answer('leave', () => {
      const mayLeave = this.#rules.mayLeave();
      this.#isLeaving &&= mayLeave;
      if (!mayLeave) this.navigations.refusedToLeave();
      return mayLeave;
    });
    this.questions.answer('navigate', ({ url }: { url: string }, frame) => {
      const isMainFrame = frame === this.frames.main;
      const navigation = { url, frame, initiator: frame, isMainFrame, loaderId: '' };
      return this.#rules.mayNavigate({ ...navigation, isSameDocument: false }, false);
    });
  }

  /** Calls the action with the page's session: now, or once the page exists, in the order of the calls. */
  use(action: (session: Session) => void): void {
    if (this.#waiting) this.#waiting.push(action);
    else if (this.#target) action(this.#target.session);
  }

  send<M extends keyof Commands>(
    method: M,
    ...params: Commands[M]['paramsType']
  ): Promise<Commands[M]['returnType']> {
    return new Promise((resolve, reject) => {
      const fail = () => reject(new Error(`${method}: The page is gone`));
      if (this.#closed) return fail();
      // The page may close before it has opened.
      if (this.#waiting) void this.#opened.promise.then(() => this.#closed && fail());
      this.use((session) => session.send(method, ...params).then(resolve, reject));
    });
  }

  post<M extends keyof Commands>(method: M, ...params: Commands[M]['paramsType']): void {
    this.send(method, ...params).catch(() => {});
  }

  /** Opens a protocol session for another client. The next load waits for the client's first commands. */
  openSession(): Promise<Session> {
    const opening = this.#prepared.then(() => {
      if (!this.#target) throw new Error('The page is gone');
      return this.#engine.openSession(this.#target.id);
    });
    void this.holdLoadsUntil(opening.catch(() => {}));
    return opening;
  }
  closeSession(session: Session): void {
    this.#engine.browser.post('Target.detachFromTarget', { sessionId: session.id });
    session.close('The session was closed');
  }

  /**
   * Delays loads until the page has handled certain commands, since the next document may come in another process,
   * which doesn't get what is sent too late. After a crash, the page gets them with its next load.
   */
  holdLoadsUntil(ready: Promise<unknown>): Promise<unknown> {
    const prepared = this.#prepared;
    const taken = this.crashed ? prepared : Promise.race([ready, this.#crash.promise]);
    this.#prepared = taken.then(() => prepared);
    return this.#prepared;
  }

  async navigate(url: string, referrer?: string): Promise<Commands['Page.navigate']['returnType']> {
    await this.#prepared;
    if (this.sessions.page?.hasUnsentSettings) this.#recovery ??= this.#recover();
    await this.#recovery;
    return this.navigations.loadForApplication(url, () =>
      this.send('Page.navigate', { url, referrer }),
    );
  }

  /**
   * Loads a blank page after a crash before the first document. The new renderer process gets the lost settings only
   * while it loads, too late for a real document.
   */
  async #recover(): Promise<void> {
    const { navigations } = this;
    const { placeholderDocument } = navigations;
    navigations.placeholderDocument = '';
    // If the page crashes again, the next load tries again.
    const revived = this.sessions.page?.untilCrashedOrRevived();
    await this.send('Page.navigate', { url: 'about:blank' }).catch(() => {});
    // Scripts are refused at once until then, and the blank page would replace the next one.
    await Promise.race([revived, setTimeout(MAX_REVIVAL_MS, undefined, { ref: false })]);
    await this.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    navigations.placeholderDocument = placeholderDocument;
    this.#recovery = undefined;
  }

  /** Waits until the main frame's next document has loaded, also if no event is emitted for it. */
  untilLoaded(): Promise<void> {
    return new Promise((resolve) => {
      this.use((session) => {
        const stop = session.on('Page.loadEventFired', () => {
          stop();
          resolve();
        });
      });
    });
  }

  /** Sends the overrides again that another client's end has removed. */
  restoreOverrides(): void {
    if (this.#closed) return;
    this.surface.restore();
    this.emit('overrides-lost');
  }

  /** Ends the renderer process. */
  crash(): void {
    this.send('Page.crash').catch(({ message }: Error) => {
      if (!message.endsWith(STILL_NAVIGATING)) return;
      this.post('Page.stopLoading');
      this.crash();
    });
  }

  /** Closes the page without asking it. Its unload handlers run. */
  close(): void {
    const { targetId } = this;
    this.#isLeaving = true;
    // Chromium crashes if a frame of another site has a dialog open.
    this.sessions.page?.post('Page.handleJavaScriptDialog', { accept: false });
    if (targetId) this.#engine.browser.post('Target.closeTarget', { targetId });
    else later(() => this.vanished());
  }

  /** Closes the page as a user does: its `beforeunload` may refuse. */
  requestClose(): void {
    // A page that is still loading would answer only after its load.
    if (this.crashed || this.navigations.isNavigatingMainFrame || !this.targetId) this.close();
    else {
      this.#isLeaving = true;
      this.post('Page.close');
    }
  }

  /** Closes the page, and counts it as gone without waiting for Chromium. */
  destroy(): void {
    this.close();
    later(() => this.vanished());
  }

  /** Called when the page is gone for any reason. */
  vanished(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#engine.pages.delete(this);
    this.sessions.close('The page is gone');
    this.#opened.resolve();
    this.navigations.dispose();
    this.#revived();
    this.emit('closed');
    // A load that fails because the page is gone is not reported.
    this.navigations.removeAllListeners();
    this.frames.clear();
  }

  #revived(): void {
    this.#revival?.resolve();
    this.#revival = undefined;
  }

  /** Resolves when the page has a renderer process, as a crashed page answers no commands. */
  async untilRevived(): Promise<void> {
    await this.#revival?.promise;
  }

  /** Resolves once the application has been told of the last crash. A failed command may show the crash earlier. */
  async untilCrashIsReported(): Promise<void> {
    if (this.#crashes.seen > this.#crashes.told) await once(this, 'crashed');
  }

  /** Reports a crash. Chromium's browser process sends the reason after the page's own event. */
  rendererGone(reason: 'crashed' | 'killed'): void {
    this.sessions.order.run(() => {
      this.#crashes.told += 1;
      this.#fullscreenChanged(false);
      this.emit('crashed', reason);
    });
  }

  /** Takes a window that the page has opened. Returns false if it must be closed again. */
  receiveWindow(target: Target): boolean {
    const opening = this.#openings.take();
    if (!opening || !this.context) return false;
    const { request, isAllowed } = opening;
    if (isAllowed) {
      this.#rules.open(request, { target, context: this.context });
      return true;
    }
    // A link opens a tab in the page's own window, and would hide the page. So the link gets a new page.
    if (this.#rules.mayOpen(request)) this.#rules.open(request);
    return false;
  }

  /** Decides whether a document may load. Runs in order with the page's other events. */
  judge(request: PausedRequest): Promise<boolean> {
    return new Promise((resolve) => {
      this.sessions.order.run(() => resolve(this.#judge(request)));
    });
  }

  #judge(request: PausedRequest): boolean {
    const { networkId, redirectedRequestId } = request.event;
    const document = this.navigations.placeholderDocument;
    if (document !== undefined) {
      const body = Buffer.from(document).toString('base64');
      const responseHeaders = [
        { name: 'content-type', value: 'text/html; charset=utf-8' },
        // Going back later must load the real document.
        { name: 'cache-control', value: 'no-store' },
      ];
      request.fulfill({ responseCode: 200, responseHeaders, body });
      return true;
    }
    const { url, urlFragment = '' } = request.event.request;
    if (url === NOWHERE) {
      request.fail('Aborted');
      return true;
    }
    const navigation = this.navigations.find(networkId);
    if (!navigation) return false;
    if (navigation.error) {
      request.fail('Failed');
      return true;
    }
    navigation.url = addressInApplication(url) + urlFragment;
    const redirected = redirectedRequestId !== undefined;
    if (!redirected && !navigation.initiator) return false;
    if (this.#rules.mayNavigate(navigation, redirected)) return false;
    this.navigations.drop(navigation);
    request.fail('Aborted');
    return true;
  }

  /** Whether the application's last decision was to accept this server's certificate. Resets the answer. */
  takeAcceptedCertificate(url: string): boolean {
    const isIt = this.#accepted === URL.parse(url)?.origin;
    if (isIt) this.#accepted = undefined;
    return isIt;
  }

  async #certificateError(event: Protocol.Security.CertificateErrorEvent): Promise<void> {
    const { eventId, errorType, requestURL } = event;
    const trusted = await this.#rules.mayTrust(requestURL, errorType);
    this.navigations.noteCertificateError(requestURL, trusted ? undefined : errorType);
    if (trusted) this.#accepted = new URL(requestURL).origin;
    const action = trusted ? 'continue' : 'cancel';
    this.post('Security.handleCertificateError', { eventId, action });
  }
}
