/*
 * Gives each partition one session object and builds its browser context only when something first
 * asks for it. The hooks, the custom schemes and the traffic exist from the start; creating the
 * context joins them to it, so that its paused requests reach the traffic. Calls that need the
 * context await one shared promise, while handlers and the user agent are plain values that can be
 * set earlier. `serve` ties a page to all this before its first document, and `sessionFor` hands
 * out the sessions once the application has started.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { ElectronObject, electronModule, preventable } from '../electronObject.ts';
import { abandonDocuments } from '../engine/answerHere.ts';
import type { BrowserContext } from '../engine/engine.ts';
import { customSchemes } from '../engine/schemeAddresses.ts';
import { PreloadScripts } from '../messaging/preloadScripts.ts';
import type { Page } from '../page/page.ts';
import { runningEngine, state } from '../state.ts';
import { mayTrust, type VerifyProc } from './certificates.ts';
import type { SessionNetwork } from './client.ts';
import { fetchWith } from './clientRequest.ts';
import { Downloads } from './downloads.ts';
import { grantAll, Permissions } from './permissions.ts';
import { persistCookies } from './persistentCookies.ts';
import { proxyChooser } from './proxies.ts';
import { Schemes } from './schemes.ts';
import { clearStorage } from './storage.ts';
import { Traffic } from './traffic.ts';
import { userAgentFallback } from './userAgent.ts';
import { WebRequest } from './webRequest.ts';

type Supported = Pick<
  Electron.Session,
  | 'storagePath'
  | 'protocol'
  | 'webRequest'
  | 'isPersistent'
  | 'setCertificateVerifyProc'
  | 'setProxy'
  | 'closeAllConnections'
  | 'registerPreloadScript'
  | 'unregisterPreloadScript'
  | 'getPreloadScripts'
  | 'getUserAgent'
  | 'setUserAgent'
  | 'setSpellCheckerLanguages'
  | 'clearStorageData'
  | 'setPermissionRequestHandler'
  | 'setPermissionCheckHandler'
  | 'setDevicePermissionHandler'
  | 'fetch'
  | 'downloadURL'
>;

/** A session. Each has a browser context of Chromium, and the default session has Chromium's default context. */
export class Session extends ElectronObject implements Supported {
  readonly partition: string;
  readonly protocol = new Schemes() as Schemes & Electron.Protocol;
  /**
   * The callback works out from the hooks which requests the engine has to pause.
   */
  readonly webRequest = new WebRequest(() => this.#pauseRequests()) as WebRequest &
    Electron.WebRequest;
  /**
   * These are functions, so the client can read a check or user agent that was set later, and
   * building this object creates no context.
   */
  #network: SessionNetwork = {
    context: () => Session.contextOf(this),
    verifyProc: () => this.#verify,
    userAgent: () => this.getUserAgent(),
  };
  /**
   * Stands after the three fields it takes, as fields are initialised in their written order.
   */
  #traffic = new Traffic(this.#network, this.webRequest, this.protocol);
  /**
   * Undefined until the context has been created.
   */
  #downloads: Downloads | undefined;
  #permissions = new Permissions();
  #verify: VerifyProc = null;
  /**
   * Keyed by host name and fingerprint, so another certificate of the same host is asked about
   * anew.
   */
  #verdicts = new Map<string, number>();
  #context: Promise<BrowserContext> | undefined;
  #preloadScripts = new PreloadScripts();
  /**
   * Undefined means that the application's fallback is used.
   */
  #userAgent: string | undefined;

  constructor(partition: string) {
    super();
    this.partition = partition;
    // The application finds its persistent sessions by these folders.
    if (this.partition && this.storagePath) mkdirSync(this.storagePath, { recursive: true });
  }

  /**
   * Null for a session in memory, or while no user data folder is known. `persist:Mail` becomes
   * `Partitions/mail` in that folder: the name is lowered before the prefix is replaced, which
   * keeps the capital P. The default session's empty partition gives the user data folder itself.
   */
  get storagePath(): string | null {
    const userData = state.engine?.userData;
    if (!userData || !this.isPersistent()) return null;
    return join(userData, this.partition.toLowerCase().replace(/^persist:/, 'Partitions/'));
  }

  /**
   * The prefix is compared with its case, so `Persist:x` is a session in memory.
   */
  isPersistent(): boolean {
    return this.partition === '' || this.partition.startsWith('persist:');
  }

  /** Sets the check of certificates. As in Chromium, its decisions are cached. */
  setCertificateVerifyProc(proc: VerifyProc): void {
    // A null `proc` is stored as null and not wrapped, which takes the check away.
    this.#verify =
      proc &&
      ((request, answer) => {
        const key = `${request.hostname} ${request.certificate.fingerprint}`;
        const known = this.#verdicts.get(key);
        // Compared with undefined because 0, which accepts a certificate, is a verdict too.
        if (known !== undefined) return answer(known);
        proc(request, (verdict) => {
          this.#verdicts.set(key, verdict);
          answer(verdict);
        });
      });
  }

  /** Sets the proxy for new connections. */
  async setProxy(config: Electron.ProxyConfig): Promise<void> {
    // The chooser is complete before it is assigned, so connections made while the context is
    // awaited still go by the former one.
    const choose = proxyChooser(config);
    const { forwarder } = await Session.contextOf(this);
    forwarder.proxyFor = choose;
  }

  async closeAllConnections(): Promise<void> {
    const { forwarder } = await Session.contextOf(this);
    forwarder.closeAllConnections();
  }

  getUserAgent(): string {
    // Only undefined falls back, so even an empty user agent counts once it is set.
    return this.#userAgent ?? userAgentFallback.get();
  }
  /** Sets the user agent of new pages. */
  setUserAgent(userAgent: string): void {
    this.#userAgent = userAgent;
  }
  /** Does nothing, as pages have no spell checker here. */
  setSpellCheckerLanguages(): void {}

  setPermissionRequestHandler(handler: Permissions['requestHandler']): void {
    this.#permissions.requestHandler = handler;
  }
  setPermissionCheckHandler(handler: Permissions['checkHandler']): void {
    this.#permissions.checkHandler = handler;
  }

  /** Does nothing, as no page keeps access to a device here. */
  setDevicePermissionHandler(): void {}

  fetch(input: string | globalThis.Request, init?: RequestInit): Promise<Response> {
    // Goes through the same traffic as the pages' requests, and so through the same hooks, schemes
    // and cookies.
    return fetchWith(this.#traffic, input, init);
  }

  /** Downloads an address. `contents` are passed on to the event `will-download`. */
  downloadURL(
    url: string,
    { headers }: Electron.DownloadURLOptions = {},
    contents?: Electron.WebContents,
  ): void {
    // `#downloads` is set before this promise resolves, so a download asked for early waits for
    // it. The caller gets no result.
    void Session.contextOf(this).then(() =>
      this.#downloads?.fetch(this.#traffic, url, headers, contents),
    );
  }

  async clearStorageData(options: Electron.ClearStorageDataOptions = {}): Promise<void> {
    const context = await Session.contextOf(this);
    // Without options this clears every kind of storage for all origins of this context, but of no
    // other session.
    await clearStorage(runningEngine(), context, options);
  }

  registerPreloadScript(script: Electron.PreloadScriptRegistration): string {
    return this.#preloadScripts.register(script);
  }
  unregisterPreloadScript(id: string): void {
    this.#preloadScripts.unregister(id);
  }
  getPreloadScripts(): Electron.PreloadScript[] {
    return this.#preloadScripts.all;
  }

  /**
   * Static methods let other modules reach private fields without showing them on the object that
   * the application holds.
   */
  static preloadScriptsOf(session: Session): PreloadScripts {
    return session.#preloadScripts;
  }

  /** The session's browser context, which is created when it is first needed. */
  static contextOf(session: Session): Promise<BrowserContext> {
    // The promise is stored before anything is awaited, so callers that come during the creation
    // share it and no second context arises.
    session.#context ??= session.#createContext();
    return session.#context;
  }

  static trafficOf(session: Session): Traffic {
    return session.#traffic;
  }

  /**
   * Cookies, permissions and the judge are in place before the promise resolves, so whoever awaits
   * the context never gets it half built.
   */
  async #createContext(): Promise<BrowserContext> {
    const engine = runningEngine();
    const context = this.partition ? await engine.createContext() : engine.defaultContext;
    if (this.partition && this.storagePath) await persistCookies(engine, context, this.storagePath);
    grantAll(engine, context);
    const downloads = new Downloads(engine, context, (item, contents) => {
      const event = preventable();
      this.emit('will-download', event, item, contents);
      // The event is emitted synchronously, so a listener must prevent the download before it
      // returns. True lets it go on.
      return !event.defaultPrevented;
    });
    // The downloads note a request first, because the traffic may answer or fail it.
    context.judge = (request) => {
      downloads.note(request);
      return this.#traffic.judge(request);
    };
    this.#downloads = downloads;
    return context;
  }

  #pauseRequests(): void {
    const hooks = this.webRequest;
    const all = { urlPattern: '*' };
    // A pattern without a stage pauses requests before they are sent, so responses need this
    // second one.
    const answered = { ...all, requestStage: 'Response' as const };
    const seesAnswers = WebRequest.has(
      hooks,
      'onHeadersReceived',
      'onBeforeRedirect',
      'onResponseStarted',
      'onCompleted',
    );
    // With only `onBeforeRequest` set, the list is `[all]`; `onCompleted` adds `answered`; without
    // hooks it is empty.
    const patterns = WebRequest.isIdle(hooks) ? [] : [all, ...(seesAnswers ? [answered] : [])];
    runningEngine().interceptor.pauseRequests(this, patterns);
    // Only these two hooks can refuse a WebSocket. Without them the judge is removed again.
    const judgesSockets = WebRequest.has(hooks, 'onBeforeRequest', 'onBeforeSendHeaders');
    void Session.contextOf(this).then(({ forwarder }) => {
      const { sockets } = this.#traffic;
      forwarder.judgeSocket = judgesSockets ? (...socket) => sockets.judge(...socket) : undefined;
    });
  }

  /** Connects a new page to the session's permissions and requests, before its first document. */
  static serve(session: Session, page: Page): void {
    session.#permissions.serve(session, page);
    page.once('closed', () => {
      session.#traffic.closed(page.contents);
      // Downloads have no network id. While one stays unanswered, Chromium pauses no others, for any page.
      abandonDocuments(({ page: asker, event }) => asker === page && event.networkId !== undefined);
    });
    page.sessions.prepare((protocol) => {
      // The announcement says which page and frame want the socket, so that the hooks can be told.
      protocol.on('Network.webSocketCreated', ({ url }) => {
        const frame = page.frames.shownBy(protocol);
        session.#traffic.sockets.announce(url, { page, frame });
      });
      protocol.on('Network.loadingFinished', ({ requestId }) => session.#traffic.ended(requestId));
      protocol.on('Network.loadingFailed', ({ requestId, errorText }) => {
        session.#traffic.ended(requestId, errorText);
        // Gives up only the document with this network id; others that are being answered go on.
        abandonDocuments(({ event }) => event.networkId === requestId);
      });
    });
  }

  /** Whether a page may use a server whose certificate Chromium has refused. */
  static trusts(session: Session, page: Page, url: string, refusal: string): Promise<boolean> {
    return mayTrust(session.#network, page, url, refusal);
  }
}

/**
 * Nothing is removed from here, so a partition keeps its session object while the application
 * runs.
 */
const sessions = new Map<string, Session>();
let onCreated: (session: Session) => void = () => {};

/** Sets the function that is called synchronously for each new session. */
export function whenSessionCreated(listener: (session: Session) => void): void {
  // Replaces the former listener. Sessions that exist already aren't reported to the new one.
  onCreated = listener;
}

export function sessionFor(partition: string): Session {
  // Comes before the lookup, so it holds for known partitions too.
  if (state.isStarting) throw new Error('Session can only be received when app is ready');
  const known = sessions.get(partition);
  if (known) return known;
  const created = new Session(partition);
  // Stored before the listener runs, so a listener that asks for the same partition gets this
  // session and not a second one.
  sessions.set(partition, created);
  onCreated(created);
  return created;
}

export const session = electronModule('session', {
  // A getter, so that importing the module doesn't create the default session too early.
  get defaultSession() {
    return sessionFor('');
  },
  /** Ignores the options, as Chromium decides here whether a session has a cache. */
  fromPartition: (partition: string, _options?: Electron.FromPartitionOptions) =>
    sessionFor(partition),
});

/** Electron's `protocol`: the default session's custom schemes, and their declaration. */
export const protocol = electronModule('protocol', {
  registerSchemesAsPrivileged(schemes: Electron.CustomScheme[]) {
    // An empty list doesn't count as a declaration, since only the declared schemes are
    // remembered.
    if (state.engine || customSchemes.size > 0) {
      throw new Error('Schemes can only be declared once, before app is ready');
    }
    for (const { scheme } of schemes) customSchemes.add(scheme);
  },
  // The default session is looked up at each call, as it can't be had yet when this module loads.
  handle: (...args: Parameters<Schemes['handle']>) => sessionFor('').protocol.handle(...args),
  unhandle: (scheme: string) => sessionFor('').protocol.unhandle(scheme),
  isProtocolHandled: (scheme: string) => sessionFor('').protocol.isProtocolHandled(scheme),
});
