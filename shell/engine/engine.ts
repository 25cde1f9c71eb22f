import type { Protocol } from 'devtools-protocol';
import type { Page } from '../page/page.ts';
import { Chromium, type ChromiumOptions } from './chromium.ts';
import type { Session } from './devtools.ts';
import { Forwarder } from './forwarder.ts';
import { Interceptor, type Step } from './interceptor.ts';
import { startWorker } from './workers.ts';

type Attached = Protocol.Target.AttachedToTargetEvent;

export interface Target {
  id: string;
  session: Session;
}

/** Chromium's browser context of an Electron session. It separates the session's pages from all others. */
export interface BrowserContext {
  /** Missing for Chromium's default context, the only one whose data outlives a run. */
  id?: string;
  forwarder: Forwarder;
  /** Decides about the session's requests: its hooks and custom schemes. */
  judge?: Step;
}

export type EngineOptions = Omit<ChromiumOptions, 'proxyPort'>;

/** Number of pages that are created while the application still starts. Its first window needs three. */
const SPARE_PAGES = 3;

/** The running Chromium, and the creation of its pages. */
export class Engine {
  readonly defaultContext: BrowserContext;
  readonly pages = new Set<Page>();
  readonly interceptor: Interceptor;
  readonly userData: string;
  /** The application's switches that Chromium was started with. */
  readonly switches: ReadonlyMap<string, string>;
  /** Functions that save data while Chromium still runs. */
  readonly beforeClose = new Set<() => Promise<void>>();
  /** Chromium's user agent, without the application's name. */
  userAgent = '';
  version = '';
  #contexts = new Map<string | undefined, BrowserContext>();
  #chromium: Chromium;
  #sessions = new Map<string, Session>();
  #creations = new Set<Promise<unknown>>();
  #spares: Promise<Target>[] = [];
  #ownTargets = new Set<string>();

  private constructor(chromium: Chromium, forwarder: Forwarder, options: EngineOptions) {
    this.userData = options.userData;
    this.switches = options.switches;
    this.#chromium = chromium;
    this.defaultContext = { forwarder };
    this.browser.on('Target.attachedToTarget', (event) => this.#attached(event));
    this.browser.on('Target.detachedFromTarget', ({ targetId, sessionId }) => {
      const session = this.#sessions.get(targetId ?? '');
      if (session?.id !== sessionId) return;
      this.#sessions.delete(targetId ?? '');
      session?.close('The page is gone');
      for (const page of this.pages) if (page.targetId === targetId) page.vanished();
    });
    this.browser.on('Target.targetCrashed', ({ targetId, status }) => {
      const page = [...this.pages].find((page) => page.targetId === targetId);
      page?.rendererGone(status === 'killed' ? 'killed' : 'crashed');
    });
    this.browser.post('Target.setDiscoverTargets', {
      discover: true,
      filter: [{ type: 'page' }, { exclude: true }],
    });
    this.interceptor = new Interceptor(
      this.browser,
      (id) => this.#contexts.get(id) ?? this.defaultContext,
    );
    this.browser.post('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      // The sessions of pages tell of all other workers.
      filter: [{ type: 'page' }, { type: 'shared_worker' }, { exclude: true }],
    });
  }

  static async start(options: EngineOptions): Promise<Engine> {
    const forwarder = new Forwarder();
    const chromium = new Chromium({ ...options, proxyPort: await forwarder.listen() });
    const engine = new Engine(chromium, forwarder, options);
    const { userAgent, product } = await chromium.about();
    Object.assign(engine, { userAgent, version: product.split('/')[1] });
    engine.#spares = Array.from({ length: SPARE_PAGES }, () => engine.#createTarget());
    // The caller of `createTarget` gets the error.
    for (const spare of engine.#spares) spare.catch(() => {});
    return engine;
  }

  async createContext(): Promise<BrowserContext> {
    const forwarder = new Forwarder();
    const { browserContextId } = await this.browser.send('Target.createBrowserContext', {
      proxyServer: `socks5://127.0.0.1:${await forwarder.listen()}`,
      proxyBypassList: '<-loopback>',
    });
    const context = { id: browserContextId, forwarder };
    this.#contexts.set(browserContextId, context);
    return context;
  }

  get browser(): Session {
    return this.#chromium.connection.browser;
  }

  get ended(): Promise<void> {
    return this.#chromium.ended;
  }

  get pid(): number | undefined {
    return this.#chromium.process.pid;
  }

  /**
   * Creates a page that is paused before its first document. It has its own window, as Chromium hides tabs behind
   * others.
   */
  createTarget(browserContextId?: string): Promise<Target> {
    const spare = browserContextId ? undefined : this.#spares.shift();
    return spare ?? this.#createTarget(browserContextId);
  }

  async #createTarget(browserContextId?: string): Promise<Target> {
    const created = this.browser.send('Target.createTarget', {
      url: 'about:blank',
      browserContextId,
      newWindow: true,
      background: true,
    });
    const noted = created.then(({ targetId }) => this.#ownTargets.add(targetId)).catch(() => {});
    this.#creations.add(noted);
    const { targetId } = await created.finally(() => this.#creations.delete(noted));
    const session = this.#sessions.get(targetId);
    if (!session) throw new Error('The page was closed while it was being created');
    return { id: targetId, session };
  }

  /** Opens a second protocol session for a page. */
  async openSession(targetId: string): Promise<Session> {
    const params = { targetId, flatten: true };
    const { sessionId } = await this.browser.send('Target.attachToTarget', params);
    return this.#chromium.connection.session(sessionId);
  }

  async close(): Promise<void> {
    await Promise.allSettled([...this.beforeClose].map((save) => save()));
    await this.#chromium.close();
  }

  #attached({ targetInfo, sessionId }: Attached): void {
    const { targetId } = targetInfo;
    // Created at once, as the page's first events may be in the same chunk of the pipe.
    const session = this.#chromium.connection.session(sessionId);
    const first = this.#sessions.get(targetId);
    // This session was opened by `openSession`, whose caller listens to it.
    if (first) return session.learnCrash(first);
    this.#sessions.set(targetId, session);
    if (targetInfo.type === 'page') return void this.#judgeWindow(targetInfo);
    void startWorker(session).then(() => {
      this.browser.post('Target.detachFromTarget', { sessionId });
    });
  }

  /** Lets the opener decide about a window that Chromium has opened by itself. */
  async #judgeWindow({ targetId, openerId }: Protocol.Target.TargetInfo): Promise<void> {
    if (!openerId) await Promise.all(this.#creations);
    if (this.#ownTargets.delete(targetId)) return;
    const session = this.#sessions.get(targetId) as Session;
    const pages = [...this.pages];
    const opener =
      pages.find((page) => page.targetId === openerId) ?? pages.find((page) => page.opensWindow);
    if (!opener) return session.post('Runtime.runIfWaitingForDebugger');
    opener.sessions.order.run(() => {
      if (opener.receiveWindow({ id: targetId, session })) return;
      // The opener waits until the new window runs, so closing alone would freeze the opener.
      session.post('Runtime.runIfWaitingForDebugger');
      this.browser.post('Target.closeTarget', { targetId });
    });
  }
}
