import type { Protocol } from 'devtools-protocol';
import type { Page } from '../page/page.ts';
import { Chromium, type ChromiumOptions } from './chromium.ts';
import type { Session } from './devtools.ts';
import { Forwarder } from './forwarder.ts';
import { Interceptor, type Step } from './interceptor.ts';

type Attached = Protocol.Target.AttachedToTargetEvent;

export interface Target {
  id: string;
  session: Session;
}

/** What keeps the pages of one session apart from all others. */
export interface BrowserContext {
  /** None for the browser's own context, the only one that outlives a run. */
  id?: string;
  forwarder: Forwarder;
  /** The session's own say in its requests: its hooks and its schemes. */
  judge?: Step;
}

export type EngineOptions = Omit<ChromiumOptions, 'proxyPort'>;

/** Pages that stand ready while the application still starts: its first window has three. */
const SPARE_PAGES = 3;

/** The Chromium behind the application, and what makes its pages. */
export class Engine {
  readonly defaultContext: BrowserContext;
  readonly pages = new Set<Page>();
  readonly interceptor: Interceptor;
  readonly userData: string;
  /** Those that Chromium runs with, but for its own. */
  readonly switches: ReadonlyMap<string, string>;
  /** What must be saved while Chromium still answers. */
  readonly beforeEnd = new Set<() => Promise<void>>();
  /** Chromium's own, before anybody puts the application's name into it. */
  userAgent = '';
  version = '';
  #contexts = new Map<string | undefined, BrowserContext>();
  #chromium: Chromium;
  #sessions = new Map<string, Session>();
  #making = new Set<Promise<unknown>>();
  #spares: Promise<Target>[] = [];
  #made = new Set<string>();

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
      page?.lostRenderer(status === 'killed' ? 'killed' : 'crashed');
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
      filter: [{ type: 'page' }, { exclude: true }],
    });
  }

  static async start(options: EngineOptions): Promise<Engine> {
    const forwarder = new Forwarder();
    const chromium = new Chromium({ ...options, proxyPort: await forwarder.listen() });
    const engine = new Engine(chromium, forwarder, options);
    const { userAgent, product } = await chromium.about();
    Object.assign(engine, { userAgent, version: product.split('/')[1] });
    engine.#spares = Array.from({ length: SPARE_PAGES }, () => engine.#createTarget());
    // Whoever takes one hears of its failure.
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

  /** A page in a window of its own, since one behind another tab would be hidden. It is still held. */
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
    const noted = created.then(({ targetId }) => this.#made.add(targetId)).catch(() => {});
    this.#making.add(noted);
    const { targetId } = await created.finally(() => this.#making.delete(noted));
    const session = this.#sessions.get(targetId);
    if (!session) throw new Error('The page was closed while it was being made');
    return { id: targetId, session };
  }

  /** A further session of a page, beside the shell's own. */
  async openSession(targetId: string): Promise<Session> {
    const params = { targetId, flatten: true };
    const { sessionId } = await this.browser.send('Target.attachToTarget', params);
    return this.#chromium.connection.session(sessionId);
  }

  async close(): Promise<void> {
    await Promise.allSettled([...this.beforeEnd].map((save) => save()));
    await this.#chromium.close();
  }

  #attached({ targetInfo, sessionId }: Attached): void {
    const { targetId } = targetInfo;
    // Whoever opened a further session listens to it himself.
    if (this.#sessions.has(targetId)) return;
    // Heard from now on: the page's first events may stand in the very same chunk.
    this.#sessions.set(targetId, this.#chromium.connection.session(sessionId));
    void this.#judgeWindow(targetInfo);
  }

  /** A window that nobody here has made: its opener's rules decide about it. */
  async #judgeWindow({ targetId, openerId }: Protocol.Target.TargetInfo): Promise<void> {
    if (!openerId) await Promise.all(this.#making);
    if (this.#made.delete(targetId)) return;
    const session = this.#sessions.get(targetId) as Session;
    const pages = [...this.pages];
    const opener =
      pages.find((page) => page.targetId === openerId) ?? pages.find((page) => page.opensWindow);
    if (!opener) return session.post('Runtime.runIfWaitingForDebugger');
    opener.sessions.order.run(() => {
      if (opener.receiveWindow({ id: targetId, session })) return;
      // Closing alone would freeze the opener, which waits for the new window to run.
      session.post('Runtime.runIfWaitingForDebugger');
      this.browser.post('Target.closeTarget', { targetId });
    });
  }
}
