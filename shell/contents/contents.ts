/*
 * Puts an object of Electron's shape in front of a `Page` and the helpers around it, which handle
 * loading, popups, messages, input, zoom and more. The constructor builds them in an order that
 * matters, since some take others as arguments, and joins them to the page through rules and frame
 * actions that call back into this object. Calls of the application pass on to a helper or the
 * page, while events of the page go out through `emit`. The map `all` holds the contents from the
 * end of construction until their page closes, and the lookups at the end search only that map.
 */
import { ElectronObject, electronModule, markDestroyed, preventable } from '../electronObject.ts';
import type { IpcReceiver } from '../messaging/ipc.ts';
import { PageMessages } from '../messaging/messages.ts';
import type { MessagePortMain } from '../messaging/ports.ts';
import type { WebFrameMain } from '../page/frames.ts';
import { type OpenedWindow, Page, type PageRules } from '../page/page.ts';
import { Session, sessionFor } from '../session/session.ts';
import { guarded, later, runningEngine, state } from '../state.ts';
import { nativeImage } from '../system/nativeImage.ts';
import { followConsole } from './consoleLines.ts';
import { followContextMenus } from './contextMenu.ts';
import { Debugger } from './debugger.ts';
import { followFileChoosers } from './fileChoosers.ts';
import { PageFind } from './find.ts';
import { PageFocus } from './focus.ts';
import { followFullscreen } from './fullscreen.ts';
import { PageInput } from './input.ts';
import { Loading } from './loading.ts';
import { NavigationHistory } from './navigationHistory.ts';
import { Popups } from './popups.ts';
import { PageProcess } from './process.ts';
import { followScriptDialogs } from './scriptDialogs.ts';
import { PageStyles } from './styles.ts';
import { allowCapture, serveCaptures } from './tabCapture.ts';
import { followTheme } from './theme.ts';
import { PageUserAgent } from './userAgent.ts';
import { watchFrames } from './watchFrames.ts';
import { PageZoom } from './zoom.ts';

/**
 * Names the part of Electron's type that the class has to match. The compiler checks a member
 * against Electron's signature only if it is listed here.
 */
type Supported = Pick<
  Electron.WebContents,
  | 'id'
  | 'debugger'
  | 'getUserAgent'
  | 'setUserAgent'
  | 'session'
  | 'mainFrame'
  | 'navigationHistory'
  | 'hostWebContents'
  | 'opener'
  | 'getType'
  | 'getURL'
  | 'getTitle'
  | 'isLoading'
  | 'isLoadingMainFrame'
  | 'isWaitingForResponse'
  | 'isDestroyed'
  | 'isCrashed'
  | 'getOSProcessId'
  | 'forcefullyCrashRenderer'
  | 'loadURL'
  | 'reload'
  | 'stop'
  | 'close'
  | 'setWindowOpenHandler'
  | 'capturePage'
  | 'getMediaSourceId'
  | 'invalidate'
  | 'executeJavaScript'
  | 'executeJavaScriptInIsolatedWorld'
  | 'send'
  | 'postMessage'
  | 'openDevTools'
  | 'closeDevTools'
  | 'toggleDevTools'
  | 'isDevToolsOpened'
  | 'findInPage'
  | 'stopFindInPage'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'setAudioMuted'
  | 'isAudioMuted'
  | 'getWebRTCIPHandlingPolicy'
  | 'setWebRTCIPHandlingPolicy'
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
  | 'downloadURL'
  | 'focus'
  | 'isFocused'
  | 'focusedFrame'
  | 'sendInputEvent'
>;

/**
 * The constructor reads some of these itself and hands the whole object to the messages and the
 * script dialogs.
 */
type Preferences = Pick<
  Electron.WebPreferences,
  | 'session'
  | 'partition'
  | 'preload'
  | 'additionalArguments'
  | 'nodeIntegrationInSubFrames'
  | 'backgroundThrottling'
  | 'safeDialogs'
  | 'disableDialogs'
>;

/**
 * A `Map` keeps the order of insertion, so `getAllWebContents` lists the contents from oldest to
 * newest.
 */
const all = new Map<number, WebContents>();
let lastId = 0;
let onCreated: (contents: WebContents) => void = () => {};

/**
 * There is room for one listener: a later call replaces it, and contents created earlier are not
 * reported to it.
 */
export function whenContentsCreated(listener: (contents: WebContents) => void): void {
  onCreated = listener;
}

/** Electron's `webContents`. It answers synchronously, from state that the shell keeps of the page. */
export class WebContents extends ElectronObject implements Supported {
  /**
   * Ids start at 1 and are not used again after a page has closed.
   */
  #id = ++lastId;
  #session: Session;
  #page: Page;
  #loading: Loading;
  #history: NavigationHistory;
  #popups: Popups;
  #opener: WebFrameMain | null;
  #messages: PageMessages;
  #hasDevTools = false;
  #input: PageInput;
  #focus: PageFocus;
  #focusedFrame: WebFrameMain | undefined;
  #find: PageFind;
  #process: PageProcess | undefined;
  #zoom: PageZoom;
  #styles: PageStyles;
  #ignoresMenu = false;
  #userAgent: PageUserAgent;
  #debugger: Debugger;
  #isMuted = false;
  #addressPolicy = 'default';

  /**
   * `opened` is given for a window that a page has opened itself, and the new `Page` is then built
   * on it. Without it, the page starts from the context of the session.
   */
  constructor(preferences: Preferences = {}, opened?: OpenedWindow, opener?: WebFrameMain) {
    super();
    const { backgroundThrottling = true } = preferences;
    this.#opener = opener ?? null;
    // An explicit `session` wins over a `partition`.
    this.#session =
      (preferences.session as unknown as Session) ?? sessionFor(preferences.partition ?? '');
    // The rules read `#loading` and `#popups` only when they are called, as both are assigned
    // after the page has been built with these rules. A rule that ran earlier would throw, so the
    // constructor must stay synchronous up to there.
    const rules: PageRules = {
      contents: this as unknown as Electron.WebContents,
      mayNavigate: (navigation, redirected) => this.#loading.mayNavigate(navigation, redirected),
      mayOpen: (request) => this.#popups.mayOpen(request),
      open: (request, window) => this.#popups.open(request, window),
      // Preventing this event overrules the page's wish to stay: `defaultPrevented` is returned as
      // the permission to leave.
      mayLeave: () => {
        const event = preventable();
        this.emit('will-prevent-unload', event);
        return event.defaultPrevented;
      },
      mayTrust: (url, error) => Session.trusts(this.#session, this.#page, url, error),
    };
    const from = opened ?? Session.contextOf(this.#session);
    this.#page = new Page(runningEngine(), rules, from);
    this.#popups = new Popups(this, (wanted, frame, window) => {
      // The session comes after the spread, so a popup shares the session of this page, whatever
      // `wanted` says.
      const popup = new WebContents({ ...wanted, session: this.session }, window, frame);
      // A window that the page has opened exists already and is only resumed with its address.
      // Otherwise the new contents load the address themselves, with this page's address as the
      // referrer.
      const load = (url: string) => {
        if (window) popup.#page.resume(url);
        else void popup.loadURL(url, { httpReferrer: this.#page.navigations.url });
      };
      return { webContents: popup as unknown as Electron.WebContents, load };
    });
    // Before the session's scripts, so that these ask the application first.
    serveCaptures(this.#page);
    Session.serve(this.#session, this.#page);
    this.#userAgent = new PageUserAgent(this.#page, this.#session.getUserAgent());
    this.#input = new PageInput(this, this.#page);
    this.#focus = new PageFocus(this, this.#page);
    // Takes the input too, as the debugger offers it the application's commands before sending
    // them.
    this.#debugger = new Debugger(this.#page, this.#input);
    const sessionScripts = Session.preloadScriptsOf(this.#session);
    this.#messages = new PageMessages(this, this.#page, sessionScripts, preferences);
    // Gives frames their way back into this object: their scripts run in the worlds of the page,
    // and their messages take the same `PageMessages` as `send` below. With background throttling,
    // a page is visible if at least one visible window shows these contents.
    this.#page.frames.actions = {
      run: (frame, code, userGesture) => this.#page.worlds.run(frame, [code], { userGesture }),
      send: (...message) => this.#messages.send(...message),
      // Without background throttling, Chromium tells a page that it is visible, even if it is hidden.
      isVisible: () =>
        !backgroundThrottling ||
        [...state.windows].some((window) => window.isVisible() && window.shows(this)),
    };
    this.#loading = new Loading(this, this.#page);
    // Finding the process takes time, and the application needs it only for pages with a partition.
    if (this.#session.partition) this.#process = new PageProcess(this.#page);
    this.#find = new PageFind(this, this.#page);
    // Has to follow `#loading` and `#messages`, which would still be undefined further up.
    this.#history = new NavigationHistory(this.#page, this.#loading, this.#messages);
    this.#zoom = new PageZoom(this.#page, this.#session);
    this.#styles = new PageStyles(this.#page);
    followTheme(this.#page);
    followConsole(this, this.#page);
    followFullscreen(this, this.#page);
    followContextMenus(this, this.#page);
    followScriptDialogs(this, this.#page, preferences);
    followFileChoosers(this.#page, this.#debugger);
    // Keeps the frame that last reported focus. It may be gone by the time someone asks, which the
    // `focusedFrame` getter checks.
    watchFrames(this.#page, 'focusedFrame.page.ts', 'watchFocus', (_event, frame) => {
      this.#focusedFrame = frame;
    });
    this.#listen();
    // Comes last, so that the listener gets contents that are complete and can already be found by
    // their id.
    all.set(this.#id, this);
    onCreated(this);
  }

  /** The page behind these contents, for other parts of the shell. */
  static pageOf(contents: WebContents): Page {
    return contents.#page;
  }
  /**
   * Static like `pageOf`, so it can read a private field without being a member of the object that
   * the application holds.
   */
  static inputOf(contents: WebContents): PageInput {
    return contents.#input;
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
  get focusedFrame(): Electron.WebFrameMain {
    // The result is null, in spite of the declared type, if no frame has reported focus or the
    // last one has been destroyed.
    const frame = this.#focusedFrame?.isDestroyed() ? undefined : this.#focusedFrame;
    return (frame ?? null) as unknown as Electron.WebFrameMain;
  }
  get hostWebContents(): null {
    return null;
  }

  /** The frame that has opened this page, or null once that frame has another document. */
  get opener(): Electron.WebFrameMain | null {
    const opener = this.#opener?.isDestroyed() ? null : this.#opener;
    return opener as unknown as Electron.WebFrameMain | null;
  }

  get debugger(): Electron.Debugger {
    return this.#debugger as unknown as Electron.Debugger;
  }
  get navigationHistory(): Electron.NavigationHistory {
    return this.#history as unknown as Electron.NavigationHistory;
  }

  /** Messages of this page. Its handlers come before those of `ipcMain`. */
  get ipc(): IpcReceiver {
    return this.#messages.ipc;
  }

  getType(): ReturnType<Electron.WebContents['getType']> {
    return 'window';
  }
  getURL(): string {
    return this.#loading.url;
  }
  getTitle(): string {
    // An empty title also falls back to the address.
    return this.#page.title || this.#page.navigations.url;
  }
  isLoading(): boolean {
    return this.#loading.isLoading;
  }
  isLoadingMainFrame(): boolean {
    return this.#loading.isLoadingMainFrame;
  }
  isWaitingForResponse(): boolean {
    return this.#loading.isWaitingForResponse;
  }
  isDestroyed(): boolean {
    return false;
  }
  isCrashed(): boolean {
    return this.#page.crashed;
  }

  getOSProcessId(): number {
    // Pages of a session without a partition have no `#process`, so they give 0 as well.
    return this.#process?.pid ?? 0;
  }
  forcefullyCrashRenderer(): void {
    this.#page.crash();
  }

  loadURL(url: string, options?: Electron.LoadURLOptions): Promise<void> {
    return this.#loading.load(url, options);
  }

  reload(): void {
    this.#loading.reload(false);
  }
  reloadIgnoringCache(): void {
    this.#loading.reload(true);
  }
  stop(): void {
    // Otherwise the load would start again.
    this.#page.takeAcceptedCertificate(this.getURL());
    this.#page.post('Page.stopLoading');
  }
  close(): void {
    this.#page.close();
  }

  setWindowOpenHandler(handler: Popups['handler']): void {
    this.#popups.handler = handler;
  }

  async capturePage(part?: Electron.Rectangle): Promise<Electron.NativeImage> {
    const { surface } = this.#page;
    // The surface is captured first and `part` is cut out afterwards. Without a `part`, the crop
    // starts at 0, 0 and has the size of the surface, so it keeps everything.
    const picture = nativeImage.createFromBuffer(await surface.capture());
    return picture.crop(part ?? { x: 0, y: 0, ...surface.size });
  }
  getMediaSourceId(requester: Electron.WebContents): string {
    // The page that asks comes first, the page to be captured second.
    return allowCapture((requester as unknown as WebContents).#page, this.#page);
  }
  /** Does nothing, as each capture paints the page anew. */
  invalidate(): void {}

  /**
   * Scripts for the contents go through `#loading`, whereas those for a single frame go straight
   * to the page's worlds, as set up in the constructor.
   */
  executeJavaScript(code: string, userGesture = false): Promise<unknown> {
    return this.#loading.runScripts([code], { userGesture });
  }

  executeJavaScriptInIsolatedWorld(
    world: number,
    scripts: Electron.WebSource[],
    userGesture = false,
  ): Promise<unknown> {
    // Only the code of each source is passed on. A `url` given with it has no effect.
    const codes = scripts.map(({ code }) => code);
    return this.#loading.runScripts(codes, { world, userGesture });
  }

  /** The developer tools have no window here, only this state. */
  openDevTools(): void {
    // Toggles only on a change, so a second call neither emits the event again nor closes the
    // tools.
    if (!this.#hasDevTools) this.toggleDevTools();
  }
  closeDevTools(): void {
    if (this.#hasDevTools) this.toggleDevTools();
  }
  toggleDevTools(): void {
    this.#hasDevTools = !this.#hasDevTools;
    // Electron allows one debugger session for each page, and the tools take it.
    if (this.#hasDevTools) this.#debugger.detach();
    // The name is fixed now, though the event comes later. Opening and closing in a row thus emits
    // one event of each kind, even if the state has changed again by then.
    const event = this.#hasDevTools ? 'devtools-opened' : 'devtools-closed';
    later(() => this.emit(event));
  }
  isDevToolsOpened(): boolean {
    return this.#hasDevTools;
  }

  send(channel: string, ...args: unknown[]): void {
    this.#messages.send(this.#page.frames.main, channel, args);
  }
  postMessage(channel: string, message: unknown, transfer?: Electron.MessagePortMain[]): void {
    const ports = transfer as unknown as MessagePortMain[];
    // The message becomes the only item of the argument list that `send` above fills with many,
    // and the ports travel beside it.
    this.#messages.send(this.#page.frames.main, channel, [message], ports);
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
  /** Does nothing, as no touch pad reaches a page here. */
  async setVisualZoomLevelLimits(): Promise<void> {}

  insertCSS(css: string, options?: Electron.InsertCSSOptions): Promise<string> {
    return this.#styles.insert(css, options);
  }
  removeInsertedCSS(key: string): Promise<void> {
    return this.#styles.remove(key);
  }

  downloadURL(url: string, options?: Electron.DownloadURLOptions): void {
    // Passes itself along, so the session knows which contents asked for the download.
    this.#session.downloadURL(url, options, this as unknown as Electron.WebContents);
  }

  focus(): void {
    this.#focus.focus();
  }
  isFocused(): boolean {
    return this.#focus.isFocused;
  }
  sendInputEvent(event: Parameters<PageInput['send']>[0]): void {
    this.#input.send(event);
  }

  findInPage(text: string, options?: Electron.FindInPageOptions): number {
    return this.#find.find(text, options);
  }
  stopFindInPage(...args: Parameters<PageFind['stop']>): void {
    this.#find.stop(...args);
  }

  cut(): void {
    this.#edit('cut');
  }
  copy(): void {
    this.#edit('copy');
  }
  paste(): void {
    this.#edit('paste');
  }
  selectAll(): void {
    this.#edit('selectAll');
  }

  /** The next two settings are only stored: pages play no sound here, and WebRTC always uses all addresses. */
  setAudioMuted(muted: boolean): void {
    this.#isMuted = muted;
  }
  isAudioMuted(): boolean {
    return this.#isMuted;
  }
  getWebRTCIPHandlingPolicy(): string {
    return this.#addressPolicy;
  }
  setWebRTCIPHandlingPolicy(policy: string): void {
    this.#addressPolicy = policy;
  }

  getUserAgent(): string {
    return this.#userAgent.value;
  }
  setUserAgent(userAgent: string): void {
    this.#userAgent.value = userAgent;
  }

  setIgnoreMenuShortcuts(ignore: boolean): void {
    this.#ignoresMenu = ignore;
  }

  /** Runs an editing command. The page also gets a `keydown` without a key. */
  #edit(command: string): void {
    // Chromium runs the `commands` of a key event as if a shortcut had triggered them, on whatever
    // has the focus in the page. The answer isn't awaited, so callers don't learn whether anything
    // was edited.
    this.#page.post('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
  }

  /**
   * Runs once, as one of the last steps of the constructor, and ties these contents to their page
   * until it closes.
   */
  #listen(): void {
    const page = this.#page;
    // These events may arrive after the page has been closed.
    const tell = (...event: [string, ...unknown[]]) => this.isDestroyed() || this.emit(...event);
    page.on('icons', (urls) => tell('page-favicon-updated', {}, urls));
    // The event is preventable, so a listener can refuse the new title. The `true` tells that the
    // page has set the title itself, not that it was made from the address.
    page.on('title', (title) => tell('page-title-updated', preventable(), title, true));
    page.on('crashed', (reason) => {
      this.emit('render-process-gone', {}, { reason, exitCode: reason === 'killed' ? 9 : 5 });
    });
    // The order matters. The contents leave the map first, so listeners of `destroyed` no longer
    // find them there. `emit` is bound before `markDestroyed`, so the event doesn't depend on what
    // the mark leaves of the object. The id becomes a plain property of the object, which lets
    // listeners still clean up by it.
    page.on('closed', () => {
      all.delete(this.#id);
      const emit = this.emit.bind(this, 'destroyed');
      markDestroyed(this);
      Object.defineProperty(this, 'id', { value: this.#id });
      guarded(emit);
    });
  }
}

export const webContents = electronModule('webContents', {
  // Gives undefined for an unknown id and for contents that have closed.
  fromId: (id: number) => all.get(id),
  getAllWebContents: () => [...all.values()],
  // Goes by the top frame, so a frame at any depth leads to the contents around it. The result is
  // undefined if no live page has that top frame.
  fromFrame: (frame: Electron.WebFrameMain) =>
    [...all.values()].find((contents) => contents.mainFrame === frame.top),
});
