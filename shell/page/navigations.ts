import { EventEmitter, once } from 'node:events';
import type { Protocol } from 'devtools-protocol';
import type { Session } from '../engine/devtools.ts';
import { addressInApplication, addressInEngine } from '../engine/schemeAddresses.ts';
import { FrameTree, WebFrameMain } from './frames.ts';
import { PageHistory } from './history.ts';
import { netErrorCode } from './netErrors.ts';
import { NOWHERE } from './nowhere.ts';
import type { PageSessions } from './sessions.ts';

export interface Navigation {
  url: string;
  frame: WebFrameMain;
  isMainFrame: boolean;
  isSameDocument: boolean;
  /** The frame that has started the navigation, as far as the protocol tells. Null if it was the application. */
  initiator: WebFrameMain | null;
  loaderId: string;
  status?: number;
  /** "net::ERR_…", once the request has failed. */
  error?: string;
}

export interface Failure {
  code: number;
  description: string;
}

/** Longest wait for documents that have begun to arrive. */
const MAX_ARRIVAL_MS = 1_000;

interface NavigationEvents {
  started: [Navigation];
  committed: [Navigation];
  'moved-within': [Navigation];
  failed: [Navigation, Failure];
  'dom-ready': [];
  loaded: [Navigation];
  'frame-loaded': [];
  arrived: [];
  loading: [boolean];
}

/** Follows the navigations of a page's frames: turns protocol events into Electron's, in order. */
export class Navigations extends EventEmitter<NavigationEvents> {
  url = '';
  readonly history: PageHistory;
  /**
   * HTML that each address of a restored history gets while the history is being restored. Meanwhile no events are
   * emitted.
   */
  placeholderDocument: string | undefined;
  #frames: FrameTree;
  #sessions: PageSessions;
  /** The running navigations, by loader id. */
  #current = new Map<string, Navigation>();
  #committed: Navigation | undefined;
  #loadingFrames = new Set<string>();
  /** Navigations that pages have requested and that haven't started yet, by frame id. */
  #announced = new Map<string, { url: string; by: WebFrameMain }>();
  /** Frames whose next navigation within their document has already been reported. */
  #movingWithin = new Set<string>();
  /** Loader ids of documents that have begun to arrive and aren't shown yet, by frame id. */
  #arriving = new Map<string, string>();
  /** Addresses that the application is loading. */
  #applicationLoads: string[] = [];
  #certificateErrors = new Map<string, string>();
  /** A navigation that a refused certificate has ended, until its error page loads. */
  #refusedCertificate: Navigation | undefined;

  constructor(frames: FrameTree, sessions: PageSessions) {
    super();
    // One listener for each command that waits for arriving documents.
    this.setMaxListeners(0);
    this.#frames = frames;
    this.#sessions = sessions;
    this.history = new PageHistory(sessions);
    sessions.prepare((session, isPage) => this.#listen(session, isPage));
  }

  get isLoading(): boolean {
    return this.#loadingFrames.size > 0;
  }

  get isLoadingMainFrame(): boolean {
    return [...this.#loadingFrames].some((id) => this.#frames.isMain(id));
  }

  /** Whether the page shows Chromium's error page for a failed navigation. */
  get showsErrorPage(): boolean {
    return this.#committed?.error !== undefined;
  }

  /** The address that a new window is loading first. Empty if there is none, or the window has shown a document. */
  get firstUrl(): string {
    return this.url ? '' : (this.#mainNavigations.at(-1)?.url ?? '');
  }

  /** Whether the main frame is loading a document. Meanwhile the page's session answers hardly anything. */
  get isNavigatingMainFrame(): boolean {
    return this.#mainNavigations.length > 0;
  }

  get #mainNavigations(): Navigation[] {
    return [...this.#current.values()].filter(({ isMainFrame }) => isMainFrame);
  }

  /** Whether the main frame is loading this address. */
  isNavigatingTo(url: string): boolean {
    const without = (address: string) => address.split('#')[0];
    return this.#mainNavigations.some((navigation) => without(navigation.url) === without(url));
  }

  find(loaderId: string | undefined): Navigation | undefined {
    return this.#current.get(loaderId ?? '');
  }

  /** Called when a frame's next document begins to arrive. */
  arrives(frameId: string, loaderId = ''): void {
    if (this.#current.has(loaderId)) this.#arriving.set(frameId, loaderId);
  }

  /**
   * Waits until no document is arriving. If another protocol client asks for a page's frames at that moment, Chromium
   * leaves frames blank.
   */
  async untilArrived(): Promise<void> {
    const signal = AbortSignal.timeout(MAX_ARRIVAL_MS);
    while (this.#arriving.size > 0) {
      await once(this, 'arrived', { signal }).catch(() => this.#arriving.clear());
    }
  }

  #arrived(frameId: string): void {
    if (this.#arriving.delete(frameId)) this.emit('arrived');
  }

  /** Removes a navigation that the application has refused, as it has no further events. */
  drop({ loaderId }: Navigation): void {
    this.#current.delete(loaderId);
  }

  /** Ends the navigation of a page that has refused to be left, as Chromium sends no event for that. */
  refusedToLeave(): void {
    for (const navigation of this.#mainNavigations) {
      this.#current.delete(navigation.loaderId);
      this.#fail(navigation, 'net::ERR_ABORTED');
      this.stoppedLoading(navigation.frame.frameToken);
    }
  }

  /** Remembers certificate errors. Chromium only says that the load was cancelled. */
  noteCertificateError(url: string, error: string | undefined): void {
    const { origin } = new URL(url);
    if (error) this.#certificateErrors.set(origin, error);
    else this.#certificateErrors.delete(origin);
  }

  #listen(session: Session, isPage: boolean): void {
    session.on('Page.frameRequestedNavigation', ({ frameId, url, disposition, reason }) => {
      const frame = this.#frames.get(frameId);
      if (!frame || disposition !== 'currentTab') return;
      const isWithin = this.#sessions.of(FrameTree.upFrom(frame)) === session;
      const { parent } = WebFrameMain.stateOf(frame);
      const nearest = (reason === 'initialFrameNavigation' && parent) || frame;
      this.#announced.set(frameId, { url, by: isWithin ? nearest : this.#frames.shownBy(session) });
    });
    session.on('Page.frameStartedNavigating', (event) => this.#started(event));
    session.on('Page.frameStartedLoading', ({ frameId }) => this.#startedLoading(frameId));
    session.on('Page.frameStoppedLoading', ({ frameId }) => this.#stopped(frameId));
    session.on('Network.responseReceived', ({ requestId, response }) => {
      const navigation = this.#current.get(requestId);
      if (navigation) navigation.status = response.status;
    });
    session.on('Network.loadingFailed', ({ requestId, errorText, canceled }) => {
      this.#requestFailed(requestId, errorText, canceled === true);
    });
    session.on('Page.frameNavigated', ({ frame }) => this.#navigated(frame));
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) =>
      this.#movedWithin(frameId, addressInApplication(url)),
    );
    if (session.readyFrame) {
      this.#arrived(session.readyFrame);
      void this.#awaitReady(session, session.readyFrame);
    }
    if (!isPage) return;
    session.on('Inspector.targetCrashed', () => {
      for (const id of [...this.#loadingFrames]) this.stoppedLoading(id);
    });
    session.on('Page.domContentEventFired', () => {
      if (this.url) this.emit('dom-ready');
    });
    // Also for an error page, as in Electron.
    session.on('Page.loadEventFired', () => {
      const navigation = this.#committed;
      if (!navigation) return;
      // The application may add a second entry in this event.
      void this.#sessions.order.hold(this.history.begun, () => this.emit('loaded', navigation));
    });
  }

  #started(event: Protocol.Page.FrameStartedNavigatingEvent): void {
    const { frameId, loaderId, navigationType } = event;
    const frame = this.#frames.get(frameId);
    if (!frame || this.placeholderDocument !== undefined || event.url === NOWHERE) return;
    if (this.#refusedCertificate?.frame === frame) {
      const refused = this.#refusedCertificate;
      this.#refusedCertificate = undefined;
      this.#current.delete(refused.loaderId);
      // The same address again, only to show its error page. It gets no events.
      if (refused.url === addressInApplication(event.url)) {
        this.#current.set(loaderId, refused);
        return;
      }
    }
    const navigation: Navigation = {
      url: addressInApplication(event.url),
      frame,
      loaderId,
      isMainFrame: this.#frames.isMain(frameId),
      isSameDocument: navigationType === 'sameDocument' || navigationType === 'historySameDocument',
      initiator: this.#initiatorOf(event, frame),
    };
    this.#announced.delete(frameId);
    if (navigation.isSameDocument) {
      this.#movingWithin.add(frameId);
    } else {
      this.#current.set(loaderId, navigation);
      // Chromium loads its own pages without a request that could be paused.
      if (/^chrome/.test(event.url)) this.arrives(frameId, loaderId);
      this.#startedLoading(frameId);
    }
    this.emit('started', navigation);
  }

  /**
   * Calls `load`, and marks the address as the application's own choice: it isn't asked whether it allows the
   * navigation.
   */
  async loadForApplication<T>(url: string, load: () => Promise<T>): Promise<T> {
    const address = URL.parse(url)?.href ?? url;
    this.#applicationLoads.push(address);
    try {
      return await load();
    } finally {
      // In order, since the event of the navigation's start may not have been handled yet.
      this.#sessions.order.run(() =>
        this.#applicationLoads.splice(this.#applicationLoads.indexOf(address), 1),
      );
    }
  }

  /**
   * The frame that has started a navigation. A frame in another process may announce it too late. So a navigation
   * that the application hasn't started counts as the page's.
   */
  #initiatorOf(
    { frameId, url, navigationType }: Protocol.Page.FrameStartedNavigatingEvent,
    frame: WebFrameMain,
  ): WebFrameMain | null {
    const asked = this.#announced.get(frameId);
    const announced = asked?.url === url ? asked.by : null;
    if (navigationType !== 'differentDocument') return announced;
    if (this.#applicationLoads.includes(url)) return null;
    return announced ?? (this.#applicationLoads.length === 0 ? frame : null);
  }

  /** Ends the loading state without events. */
  dispose(): void {
    this.#loadingFrames.clear();
  }

  /** Waits for the load of a document that existed before its session, as there is no event for it. */
  async #awaitReady(session: Session, frameId: string): Promise<void> {
    const expression = `document.readyState === 'complete' || new Promise((resolve) => {
      addEventListener('load', resolve);
    }).then(() => 0)\n//# sourceURL=shell-internal:ready`;
    await session.send('Runtime.evaluate', { expression, awaitPromise: true }).catch(() => {});
    this.#sessions.order.run(() => this.#stopped(frameId));
  }

  #startedLoading(frameId: string): void {
    // The process of an old document may still report its frames, but never that they have stopped.
    if (this.placeholderDocument !== undefined || !this.#frames.get(frameId)) return;
    const wasLoading = this.isLoading;
    this.#loadingFrames.add(frameId);
    if (!wasLoading) this.emit('loading', true);
  }

  #stopped(frameId: string): void {
    // The main frame has `Page.loadEventFired`.
    const isMain = this.#frames.isMain(frameId);
    if (!isMain) this.emit('frame-loaded');
    // A page that navigates again meanwhile is still loading.
    if (!isMain || !this.isNavigatingMainFrame) this.stoppedLoading(frameId);
  }

  /** Called when a frame is gone. */
  frameLeft(frameId: string): void {
    for (const [loaderId, { frame }] of this.#current) {
      if (frame.frameToken === frameId) this.#current.delete(loaderId);
    }
    this.stoppedLoading(frameId);
  }

  /** Called when a frame has stopped loading. */
  stoppedLoading(frameId: string): void {
    if (!this.find(this.#arriving.get(frameId))) this.#arrived(frameId);
    if (this.#loadingFrames.delete(frameId) && !this.isLoading) this.emit('loading', false);
  }

  #requestFailed(requestId: string, errorText: string, cancelled: boolean): void {
    const navigation = this.#current.get(requestId);
    // Otherwise an error page is loading.
    if (!navigation || navigation.error) return;
    const certificateError = this.#certificateErrors.get(new URL(navigation.url).origin);
    navigation.error = certificateError ?? errorText;
    // A refused certificate ends the navigation like a cancel. After any other error, Chromium loads an error page.
    if (!cancelled && !certificateError) return;
    if (certificateError && navigation.isMainFrame) return this.#showError(navigation);
    this.#current.delete(requestId);
    if (certificateError) this.#fail(navigation, certificateError);
  }

  /**
   * Loads the address again to show its error page. Otherwise the old document would stay under the refused server's
   * address.
   */
  #showError(navigation: Navigation): void {
    if (this.#mainNavigations.at(-1) !== navigation)
      return void this.#current.delete(navigation.loaderId);
    this.#refusedCertificate = navigation;
    this.#sessions.page?.post('Page.navigate', { url: addressInEngine(navigation.url) });
  }

  #fail(navigation: Navigation, errorText: string): void {
    const description = errorText.replace(/^net::/, '');
    this.emit('failed', navigation, { code: netErrorCode(description), description });
  }

  #navigated(frame: Protocol.Page.Frame): void {
    this.#arrived(frame.id);
    // An error page has the address of the failed navigation.
    const url = addressInApplication(frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? ''));
    this.#frames.navigated({ ...frame, url });
    const navigation = this.#current.get(frame.loaderId);
    if (!navigation) return;
    // Chromium doesn't tell of a document that arrives in a new process after a crash.
    for (const [loaderId, earlier] of this.#current) {
      if (earlier.frame === navigation.frame) this.#current.delete(loaderId);
      if (earlier === navigation) break;
    }
    if (frame.unreachableUrl) navigation.error ??= 'net::ERR_FAILED';
    if (navigation.isMainFrame) {
      this.#committed = navigation;
      this.url = url;
    }
    navigation.url = url;
    const tell = () => {
      if (navigation.error) this.#fail(navigation, navigation.error);
      else this.emit('committed', navigation);
    };
    if (navigation.isMainFrame) this.#tellWithHistory(url, tell);
    else tell();
  }

  /** The application may read the history in the event's listener, so the event waits for it. */
  #tellWithHistory(url: string, tell: () => void): void {
    void this.#sessions.order.hold(this.history.committed(url), tell);
  }

  #movedWithin(frameId: string, url: string): void {
    const frame = this.#frames.get(frameId);
    if (!frame || this.placeholderDocument !== undefined) return;
    this.#frames.movedWithin(frameId, url);
    const isMainFrame = this.#frames.isMain(frameId);
    if (isMainFrame) this.url = url;
    const loaderId = this.#committed?.loaderId ?? '';
    const move = { url, frame, isMainFrame, isSameDocument: true, initiator: frame, loaderId };
    // Chromium reports the start only if it has made the navigation itself, not a script.
    if (!this.#movingWithin.delete(frameId)) this.emit('started', move);
    const tell = () => this.emit('moved-within', move);
    if (isMainFrame) this.#tellWithHistory(url, tell);
    else tell();
  }
}
