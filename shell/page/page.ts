import { EventEmitter, once } from 'node:events';
import type { Protocol } from 'devtools-protocol';
import { CAPTURED_TITLE } from '../engine/chromium.ts';
import type { Commands, Session } from '../engine/devtools.ts';
import type { BrowserContext, Engine, Target } from '../engine/engine.ts';
import type { HeldRequest } from '../engine/interceptor.ts';
import { addressInApplication, customSchemes } from '../engine/schemeAddresses.ts';
import { later } from '../state.ts';
import { FrameTree } from './frames.ts';
import { type Navigation, Navigations } from './navigations.ts';
import { NOWHERE } from './nowhere.ts';
import { Openings, type WindowRequest } from './openings.ts';
import { pageScript, REPORT, WORLD } from './pageScripts.ts';
import { Questions } from './questions.ts';
import { PageSessions } from './sessions.ts';
import { PageSurface } from './surface.ts';
import { Worlds } from './worlds.ts';

interface PageEvents {
  resumed: [];
  title: [string];
  icons: [string[]];
  crashed: ['crashed' | 'killed'];
  fullscreen: [boolean];
  'overrides-lost': [];
  closed: [];
}

/** A window that a page has opened. It waits for what is said about it. */
export interface OpenedWindow {
  target: Target;
  context: BrowserContext;
}

/** Questions that the page waits on: true lets it go on. */
export interface PageRules {
  /** The page as the application sees it. */
  readonly contents: Electron.WebContents;
  mayNavigate(navigation: Navigation, redirected: boolean): boolean;
  mayOpen(request: WindowRequest): boolean;
  /** Shows a window that was allowed: the one that has come, or a new one. */
  open(request: WindowRequest, window?: OpenedWindow): void;
  /** The page itself would rather stay. */
  mayLeave(): boolean;
  mayTrust(url: string, error: string): Promise<boolean>;
}

/** One real page of Chromium, with what must be known of it at once. */
export class Page extends EventEmitter<PageEvents> {
  readonly sessions = new PageSessions();
  readonly frames = new FrameTree(this.sessions, {
    entered: (id) => this.#engine.interceptor.frames.set(id, this),
    left: (id) => {
      this.#engine.interceptor.frames.delete(id);
      this.navigations.left(id);
    },
  });
  readonly navigations = new Navigations(this.frames, this.sessions);
  readonly worlds = new Worlds(this.sessions);
  readonly questions = new Questions(this.sessions, this.frames);
  readonly surface: PageSurface;
  title = '';
  crashed = false;
  /** Whether an element of the page fills the screen. */
  isFullscreen = false;
  /** The script that has opened this page stands still, and its process can't stop once more. */
  holdsOpener = false;
  /** Known as soon as the page's target is. */
  context: BrowserContext | undefined;
  #engine: Engine;
  #rules: PageRules;
  #target: Target | undefined;
  #opened = Promise.withResolvers<void>();
  #prepared: Promise<unknown> = this.#opened.promise;
  #waiting: ((session: Session) => void)[] | undefined = [];
  #closed = false;
  /** Whether it is being closed, unless it refuses. */
  #isLeaving = false;
  /** Settles when a crashed page has a renderer again, or ends. */
  #revival: PromiseWithResolvers<void> | undefined;
  #recovery: Promise<void> | undefined;
  #accepted: string | undefined;
  /** Settles at the next crash. */
  #crash = Promise.withResolvers<void>();
  /** Those that the page's session knows of, and those that the application does. */
  #crashes = { seen: 0, told: 0 };
  #openings = new Openings(this.sessions, this.frames, this.questions, (request) =>
    this.#rules.mayOpen(request),
  );

  /** Makes a page, or takes one that another page has opened. That stays held until `resume`. */
  constructor(engine: Engine, rules: PageRules, from: Promise<BrowserContext> | OpenedWindow) {
    super();
    // As many as wait for an answer when the page crashes.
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
      this.#take(from.target);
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

  /** Whether the page has asked for a window that hasn't come yet. */
  get opensWindow(): boolean {
    return !this.#openings.isEmpty;
  }

  async #create(context: Promise<BrowserContext>): Promise<void> {
    this.context = await context;
    const target = await this.#engine.createTarget(this.context.id);
    if (this.#closed) {
      this.#engine.browser.post('Target.closeTarget', { targetId: target.id });
      return;
    }
    this.#take(target);
    await this.#resume(target.session);
  }

  #take(target: Target): void {
    this.#target = target;
    this.frames.nameMain(target.id);
    this.sessions.open(target.session);
    this.surface.open();
    const waiting = this.#waiting ?? [];
    this.#waiting = undefined;
    for (const use of waiting) use(target.session);
  }

  async #resume(session: Session): Promise<void> {
    session.post('Runtime.runIfWaitingForDebugger');
    this.holdsOpener = false;
    this.emit('resumed');
    // Answered only when the page has taken in all of the above, or has ended already.
    await session.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    this.#opened.resolve();
  }

  /** Lets a page go on that another one has opened. */
  resume(url: string): void {
    const { page } = this.sessions;
    if (!page) return;
    if (url === 'about:blank') this.navigations.url = url;
    // Else the first document would take over the window of the blank one, without scripts of ours.
    else page.post('Runtime.evaluate', { expression: 'document.open();document.close()' });
    // It may be closed at any moment.
    this.#resume(page).catch(() => {});
  }

  #prepare(session: Session, isPage: boolean): void {
    session.post('Page.enable');
    session.post('Runtime.enable');
    session.post('Network.enable', { maxPostDataSize: 1 });
    session.post('Runtime.addBinding', { name: REPORT, executionContextName: WORLD });
    void session.addScript(pageScript('opener.page.ts', 'guardOpener'));
    void session.addScript(pageScript('fullscreen.page.ts', 'announceFullscreen'));
    void session.addScript(pageScript('watcher.page.ts', 'watchPage', REPORT), WORLD);
    if (customSchemes.size > 0) {
      const schemes = [...customSchemes];
      void session.addScript(pageScript('../session/schemes.page.ts', 'leadToSchemes', schemes));
    }
    if (!isPage) return;
    session.post('Security.enable');
    session.post('Security.setOverrideCertificateErrors', { override: true });
    session.on('Security.certificateError', (event) => void this.#certificateError(event));
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== REPORT || this.navigations.pastDocument !== undefined) return;
      const { title, icons, isFullscreen, scroll } = JSON.parse(payload);
      if (isFullscreen !== undefined) return this.#fullscreenChanged(isFullscreen);
      if (scroll) return this.navigations.history.scrolled(scroll);
      // Electron's page about a failure is an empty one.
      if (this.navigations.showsFailure) return;
      if (icons) return void this.emit('icons', icons);
      // The shell has put it there for a moment, and then the old one back.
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
      // Its last words were asked for in vain.
      if (this.#isLeaving) this.close();
    });
    session.on('Inspector.targetReloadedAfterCrash', () => {
      this.crashed = false;
      this.#revived();
    });
  }

  #fullscreenChanged(isFullscreen: boolean): void {
    this.surface.isFullscreen = isFullscreen;
    // It may have been asked for in vain.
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
      if (this.navigations.showsFailure) arrived(navigation);
    });
    this.questions.answer('fullscreen', () => {
      this.surface.isFullscreen = true;
    });
    this.on('title', (title) => this.navigations.history.retitle(title));
    this.questions.answer('leave', () => {
      const mayLeave = this.#rules.mayLeave();
      this.#isLeaving &&= mayLeave;
      if (!mayLeave) this.navigations.stay();
      return mayLeave;
    });
    this.questions.answer('navigate', ({ url }: { url: string }, frame) => {
      const isMainFrame = frame === this.frames.main;
      const navigation = { url, frame, initiator: frame, isMainFrame, loaderId: '' };
      return this.#rules.mayNavigate({ ...navigation, isSameDocument: false }, false);
    });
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
      const fail = () => reject(new Error(`${method}: The page is gone`));
      if (this.#closed) return fail();
      // It may end before it has opened.
      if (this.#waiting) void this.#opened.promise.then(() => this.#closed && fail());
      this.use((session) => session.send(method, ...params).then(resolve, reject));
    });
  }

  post<M extends keyof Commands>(method: M, ...params: Commands[M]['paramsType']): void {
    this.send(method, ...params).catch(() => {});
  }

  /** A protocol session for another client. What it says at once counts for the next load. */
  openSession(): Promise<Session> {
    const opening = this.#prepared.then(() => {
      if (!this.#target) throw new Error('The page is gone');
      return this.#engine.openSession(this.#target.id);
    });
    void this.prepareFurther(opening.catch(() => {}));
    return opening;
  }
  closeSession(session: Session): void {
    this.#engine.browser.post('Target.detachFromTarget', { sessionId: session.id });
    session.close('The session was closed');
  }

  /**
   * A new document may come in another process, which knows only what this one has taken in. Settles
   * once it has, or has crashed: then the page takes it in when it moves on.
   */
  prepareFurther(ready: Promise<unknown>): Promise<unknown> {
    const prepared = this.#prepared;
    const taken = this.crashed ? prepared : Promise.race([ready, this.#crash.promise]);
    this.#prepared = taken.then(() => prepared);
    return this.#prepared;
  }

  async navigate(url: string, referrer?: string): Promise<Commands['Page.navigate']['returnType']> {
    await this.#prepared;
    if (this.sessions.page?.hasUnsentSettings) this.#recovery ??= this.#recover();
    await this.#recovery;
    return this.navigations.lead(url, () => this.send('Page.navigate', { url, referrer }));
  }

  /**
   * After a crash before its first document, the page knows nothing of what it was told. Its next
   * process hears that amid a load only too late, so it first gets a blank document.
   */
  async #recover(): Promise<void> {
    const { navigations } = this;
    const { pastDocument } = navigations;
    navigations.pastDocument = '';
    // It may crash again, and then the next load tries it again.
    await this.send('Page.navigate', { url: 'about:blank' }).catch(() => {});
    await this.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    navigations.pastDocument = pastDocument;
    this.#recovery = undefined;
  }

  /** Waits for the main frame's next document, also for one that nobody else hears of. */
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

  /** Another client has ended what the shell had said about the page too. */
  restoreOverrides(): void {
    if (this.#closed) return;
    this.surface.restore();
    this.emit('overrides-lost');
  }

  /** Lets the page have its last words. Then it vanishes, or at once if it never was there. */
  close(): void {
    const { targetId } = this;
    this.#isLeaving = true;
    // Chromium breaks down over one that a frame of another site has open.
    this.sessions.page?.post('Page.handleJavaScriptDialog', { accept: false });
    if (targetId) this.#engine.browser.post('Target.closeTarget', { targetId });
    else later(() => this.vanished());
  }

  /** As a user closes it: one that has something to lose may ask to stay. */
  leave(): void {
    // One that is under way has nothing to lose yet, and would answer only when it has arrived.
    if (this.crashed || this.navigations.isMovingMainFrame || !this.targetId) this.close();
    else {
      this.#isLeaving = true;
      this.post('Page.close');
    }
  }

  /** Ends the page, whatever it has to say. */
  end(): void {
    this.close();
    later(() => this.vanished());
  }

  /** The page is gone, by our wish or its own. */
  vanished(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#engine.pages.delete(this);
    this.sessions.close('The page is gone');
    this.#opened.resolve();
    this.navigations.end();
    this.#revived();
    this.emit('closed');
    // A load that ends with the page is no news any more.
    this.navigations.removeAllListeners();
    this.frames.clear();
  }

  #revived(): void {
    this.#revival?.resolve();
    this.#revival = undefined;
  }

  /** A crashed page answers nobody before it is back. */
  async untilRevived(): Promise<void> {
    await this.#revival?.promise;
  }

  /** Whoever waits for an answer of the page may know of its end before the application does. */
  async untilEndIsTold(): Promise<void> {
    if (this.#crashes.seen > this.#crashes.told) await once(this, 'crashed');
  }

  /** The renderer is gone. The browser knows why, and tells it last. */
  lostRenderer(reason: 'crashed' | 'killed'): void {
    this.sessions.order.run(() => {
      this.#crashes.told += 1;
      this.#fullscreenChanged(false);
      this.emit('crashed', reason);
    });
  }

  /** A window has come that the page has asked for. False if it is to be closed again. */
  receiveWindow(target: Target): boolean {
    const opening = this.#openings.take();
    if (!opening || !this.context) return false;
    const { request, isAllowed } = opening;
    if (isAllowed) {
      this.#rules.open(request, { target, context: this.context });
      return true;
    }
    // A link's window is a tab before its page: it would hide that, and gets one of its own.
    if (this.#rules.mayOpen(request)) this.#rules.open(request);
    return false;
  }

  /** Decides about the request for a document, in its turn among the page's events. */
  judge(request: HeldRequest): Promise<boolean> {
    return new Promise((resolve) => {
      this.sessions.order.run(() => resolve(this.#judge(request)));
    });
  }

  #judge(request: HeldRequest): boolean {
    const { networkId, redirectedRequestId } = request.event;
    const document = this.navigations.pastDocument;
    if (document !== undefined) {
      const body = Buffer.from(document).toString('base64');
      const responseHeaders = [
        { name: 'content-type', value: 'text/html; charset=utf-8' },
        // The way back is to find the real one.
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

  /** Whether the application has accepted the certificate of that server last. True once. */
  takeAcceptance(url: string): boolean {
    const isIt = this.#accepted === URL.parse(url)?.origin;
    if (isIt) this.#accepted = undefined;
    return isIt;
  }

  async #certificateError(event: Protocol.Security.CertificateErrorEvent): Promise<void> {
    const { eventId, errorType, requestURL } = event;
    const trusted = await this.#rules.mayTrust(requestURL, errorType);
    this.navigations.noteCertificate(requestURL, trusted ? undefined : errorType);
    if (trusted) this.#accepted = new URL(requestURL).origin;
    const action = trusted ? 'continue' : 'cancel';
    this.post('Security.handleCertificateError', { eventId, action });
  }
}
