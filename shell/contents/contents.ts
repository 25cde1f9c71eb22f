import { addressInEngine } from '../engine/schemeAddresses.ts';
import type { IpcReceiver } from '../messaging/ipc.ts';
import { PageMessages } from '../messaging/messages.ts';
import type { MessagePortMain } from '../messaging/ports.ts';
import { markDestroyed, Offered, offer } from '../offered.ts';
import type { Failure, Navigation } from '../page/navigations.ts';
import { Page, type PageRules, type WindowRequest } from '../page/page.ts';
import { Session, sessionFor } from '../session/session.ts';
import { startupMark } from '../startup.ts';
import { later, runningEngine } from '../state.ts';
import { PageStyles } from './styles.ts';
import { followTheme } from './theme.ts';
import { PageZoom } from './zoom.ts';

type Offers = Pick<
  Electron.WebContents,
  | 'id'
  | 'session'
  | 'mainFrame'
  | 'hostWebContents'
  | 'getType'
  | 'getURL'
  | 'getTitle'
  | 'isLoading'
  | 'isLoadingMainFrame'
  | 'isDestroyed'
  | 'isCrashed'
  | 'loadURL'
  | 'reload'
  | 'stop'
  | 'close'
  | 'setWindowOpenHandler'
  | 'executeJavaScript'
  | 'send'
  | 'postMessage'
  | 'toggleDevTools'
  | 'isDevToolsOpened'
  | 'reloadIgnoringCache'
  | 'getZoomLevel'
  | 'setZoomLevel'
  | 'getZoomFactor'
  | 'setZoomFactor'
  | 'setZoomMode'
  | 'setVisualZoomLevelLimits'
  | 'insertCSS'
  | 'removeInsertedCSS'
  | 'setIgnoreMenuShortcuts'
>;

type Preferences = Pick<
  Electron.WebPreferences,
  'session' | 'partition' | 'preload' | 'additionalArguments'
>;
type OpenHandler = Parameters<Electron.WebContents['setWindowOpenHandler']>[0];

interface PendingLoad {
  url: string;
  loaderId?: string;
  resolve(): void;
  reject(error: Error): void;
}

const ABORTED: Failure = { code: -3, description: 'ERR_ABORTED' };

const all = new Map<number, WebContents>();
let lastId = 0;
let onCreated: (contents: WebContents) => void = () => {};

export function whenContentsCreated(listener: (contents: WebContents) => void): void {
  onCreated = listener;
}

/** A page as the application sees it: every question is answered at once, from what is known. */
export class WebContents extends Offered implements Offers {
  #id = ++lastId;
  #session: Session;
  #page: Page;
  #load: PendingLoad | undefined;
  #openHandler: OpenHandler | undefined;
  #messages: PageMessages;
  #hasDevTools = false;
  #zoom: PageZoom;
  #styles: PageStyles;
  #ignoresMenu = false;

  constructor(preferences: Preferences = {}) {
    super();
    this.#session =
      (preferences.session as unknown as Session) ?? sessionFor(preferences.partition ?? '');
    const rules: PageRules = {
      contents: this as unknown as Electron.WebContents,
      mayNavigate: (navigation, redirected) => this.#mayNavigate(navigation, redirected),
      mayOpen: (request) => this.#mayOpen(request),
      mayTrust: (url, error) => Session.trusts(this.#session, url, error),
    };
    this.#page = new Page(runningEngine(), rules, Session.contextOf(this.#session));
    const scripts = this.#session.getPreloadScripts().map(({ filePath }) => filePath);
    if (preferences.preload) scripts.push(preferences.preload);
    this.#messages = new PageMessages(this, this.#page, scripts, preferences.additionalArguments);
    this.#zoom = new PageZoom(this.#page, this.#session);
    this.#styles = new PageStyles(this.#page);
    followTheme(this.#page);
    this.#listen();
    all.set(this.#id, this);
    onCreated(this);
  }

  /** The real page behind the contents, for the rest of the shell. */
  static pageOf(contents: WebContents): Page {
    return contents.#page;
  }
  static ignoresMenu(contents: WebContents): boolean {
    return contents.#ignoresMenu;
  }

  get id(): number {
    return this.#id;
  }
  get session(): Electron.Session {
    return this.#session as unknown as Electron.Session;
  }
  get mainFrame(): Electron.WebFrameMain {
    return this.#page.frames.main as unknown as Electron.WebFrameMain;
  }
  get hostWebContents(): Electron.WebContents {
    return undefined as unknown as Electron.WebContents;
  }

  /** Messages of this page alone: its handlers come before `ipcMain`'s. */
  get ipc(): IpcReceiver {
    return this.#messages.ipc;
  }

  getType(): ReturnType<Electron.WebContents['getType']> {
    return 'window';
  }
  getURL(): string {
    return this.#page.navigations.url;
  }
  getTitle(): string {
    return this.#page.title || this.#page.navigations.url;
  }
  isLoading(): boolean {
    return this.#load !== undefined || this.#page.navigations.isLoading;
  }
  isLoadingMainFrame(): boolean {
    return this.#load !== undefined || this.#page.navigations.isLoadingMainFrame;
  }
  isDestroyed(): boolean {
    return false;
  }
  isCrashed(): boolean {
    return this.#page.crashed;
  }

  loadURL(url: string): Promise<void> {
    if (url.startsWith('http')) startupMark('server');
    this.#failLoad(ABORTED);
    const loading = new Promise<void>((resolve, reject) => {
      const load: PendingLoad = { url, resolve, reject };
      this.#load = load;
      this.#page.navigate(addressInEngine(url)).then(
        ({ loaderId, errorText }) => {
          load.loaderId = loaderId;
          // Only a changed fragment: the document stays, and nothing further will load.
          if (!loaderId && !errorText) this.#finishLoad(load);
        },
        () => this.#failLoad({ code: -300, description: 'ERR_INVALID_URL' }, load),
      );
    });
    // Nobody has to wait for a load.
    loading.catch(() => {});
    return loading;
  }

  reload(): void {
    this.#page.post('Page.reload');
  }
  reloadIgnoringCache(): void {
    this.#page.post('Page.reload', { ignoreCache: true });
  }
  stop(): void {
    this.#page.post('Page.stopLoading');
  }
  close(): void {
    this.#page.close();
  }

  setWindowOpenHandler(handler: OpenHandler): void {
    this.#openHandler = handler;
  }

  executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    return this.#page.evaluate(code, userGesture);
  }

  /** There are none to see: only whether they are open. */
  toggleDevTools(): void {
    this.#hasDevTools = !this.#hasDevTools;
    later(() => this.emit(this.#hasDevTools ? 'devtools-opened' : 'devtools-closed'));
  }
  isDevToolsOpened(): boolean {
    return this.#hasDevTools;
  }

  send(channel: string, ...args: unknown[]): void {
    this.#messages.send(channel, args);
  }
  postMessage(channel: string, message: unknown, transfer?: Electron.MessagePortMain[]): void {
    this.#messages.send(channel, [message], transfer as unknown as MessagePortMain[]);
  }

  getZoomLevel(): number {
    return this.#zoom.level;
  }
  setZoomLevel(level: number): void {
    this.#zoom.level = level;
  }
  getZoomFactor(): number {
    return this.#zoom.factor;
  }
  setZoomFactor(factor: number): void {
    this.#zoom.factor = factor;
  }
  setZoomMode(mode: Parameters<Electron.WebContents['setZoomMode']>[0]): void {
    this.#zoom.mode = mode;
  }
  /** Nobody can pinch here. */
  async setVisualZoomLevelLimits(): Promise<void> {}

  insertCSS(css: string, options?: Electron.InsertCSSOptions): Promise<string> {
    return this.#styles.insert(css, options);
  }
  removeInsertedCSS(key: string): Promise<void> {
    return this.#styles.remove(key);
  }

  setIgnoreMenuShortcuts(ignore: boolean): void {
    this.#ignoresMenu = ignore;
  }

  #finishLoad(load = this.#load): void {
    if (!load || load !== this.#load) return;
    this.#load = undefined;
    load.resolve();
  }

  #failLoad({ code, description }: Failure, load = this.#load): void {
    if (!load || load !== this.#load) return;
    this.#load = undefined;
    const error = new Error(`${description} (${code}) loading '${load.url}'`);
    load.reject(Object.assign(error, { errno: code, code: description, url: load.url }));
  }

  #listen(): void {
    const page = this.#page;
    const { navigations } = page;
    navigations.on('loading', (loading) =>
      this.emit(loading ? 'did-start-loading' : 'did-stop-loading'),
    );
    navigations.on('started', (navigation) => {
      // A cancelled load fails before the protocol's answer names its loader.
      const load = this.#load;
      if (
        load &&
        navigation.isMainFrame &&
        !navigation.byPage &&
        sameAddress(load.url, navigation.url)
      ) {
        load.loaderId = navigation.loaderId;
      }
      this.#emitDetailed('did-start-navigation', navigation);
    });
    navigations.on('committed', (navigation) => {
      const { url, status = 0, isMainFrame } = navigation;
      this.emit('did-frame-navigate', {}, url, status, '', isMainFrame, 0, 0);
      if (isMainFrame) this.emit('did-navigate', {}, url, status, '');
    });
    navigations.on('moved-within', ({ url, isMainFrame }) => {
      this.emit('did-navigate-in-page', {}, url, isMainFrame, 0, 0);
    });
    navigations.on('dom-ready', () => this.emit('dom-ready', {}));
    navigations.on('loaded', ({ loaderId }) => {
      this.emit('did-frame-finish-load', {}, true, 0, 0);
      this.emit('did-finish-load');
      if (this.getURL().startsWith('http')) startupMark('page');
      if (this.#load?.loaderId === loaderId) this.#finishLoad();
    });
    navigations.on('failed', ({ url, isMainFrame, loaderId }, failure) => {
      const { code, description } = failure;
      this.emit('did-fail-load', {}, code, description, url, isMainFrame, 0, 0);
      if (isMainFrame && this.#load?.loaderId === loaderId) this.#failLoad(failure);
    });
    page.on('title', (title) => this.emit('page-title-updated', preventable(), title, true));
    page.on('crashed', (reason) => {
      this.#failLoad({ code: -2, description: 'ERR_FAILED' });
      this.emit('render-process-gone', {}, { reason, exitCode: reason === 'killed' ? 9 : 5 });
    });
    page.on('closed', () => {
      all.delete(this.#id);
      this.#failLoad(ABORTED);
      const emit = this.emit.bind(this, 'destroyed');
      markDestroyed(this);
      emit();
    });
  }

  #emitDetailed(event: string, navigation: Navigation): boolean {
    const { url, isMainFrame, isSameDocument, frame, byPage } = navigation;
    const details = Object.assign(preventable(), {
      url,
      isMainFrame,
      isSameDocument,
      frame,
      initiator: byPage ? (frame.parent ?? frame) : null,
    });
    this.emit(event, details, url, isSameDocument, isMainFrame, 0, 0);
    return !details.defaultPrevented;
  }

  #mayNavigate(navigation: Navigation, redirected: boolean): boolean {
    if (redirected) return this.#emitDetailed('will-redirect', navigation);
    if (!this.#emitDetailed('will-frame-navigate', navigation)) return false;
    return !navigation.isMainFrame || this.#emitDetailed('will-navigate', navigation);
  }

  #mayOpen({ url, frameName, features, disposition }: WindowRequest): boolean {
    const referrer = {
      url: this.#page.navigations.url,
      policy: 'strict-origin-when-cross-origin' as const,
    };
    const details = { url, frameName, features, disposition, referrer };
    const answer = this.#openHandler?.(details);
    if (answer?.action === 'deny') return false;
    throw new Error('The stand-in shell opens no windows for pages');
  }
}

const sameAddress = (a: string, b: string) => a === b || URL.parse(a)?.href === URL.parse(b)?.href;

/** An event whose default the application may prevent. */
export function preventable() {
  return {
    defaultPrevented: false,
    preventDefault() {
      this.defaultPrevented = true;
    },
  };
}

export const webContents = offer('webContents', {
  fromId: (id: number) => all.get(id),
  getAllWebContents: () => [...all.values()],
  fromFrame: (frame: Electron.WebFrameMain) =>
    [...all.values()].find((contents) => contents.mainFrame === frame.top),
});
