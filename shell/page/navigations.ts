import { EventEmitter } from 'node:events';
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
  /** The frame that has begun it, as far as the protocol tells. None if the application has. */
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

interface NavigationEvents {
  started: [Navigation];
  committed: [Navigation];
  'moved-within': [Navigation];
  failed: [Navigation, Failure];
  'dom-ready': [];
  loaded: [Navigation];
  'frame-loaded': [];
  loading: [boolean];
}

/** What a page loads, frame by frame: turns the protocol's events into what happened, in order. */
export class Navigations extends EventEmitter<NavigationEvents> {
  /** The page's address, "" until its first document has come. */
  url = '';
  readonly history: PageHistory;
  /** What stands for the documents of a restored history. Nobody hears of them. */
  pastDocument: string | undefined;
  #frames: FrameTree;
  #sessions: PageSessions;
  /** Under way, by the id of what loads them. */
  #current = new Map<string, Navigation>();
  #committed: Navigation | undefined;
  #loadingFrames = new Set<string>();
  /** Where frames were sent by the page itself, until that has begun. */
  #asked = new Map<string, { url: string; by: WebFrameMain }>();
  /** Frames of whose next move within their document the engine has told already. */
  #movingWithin = new Set<string>();
  /** Addresses that the application loads just now. */
  #own: string[] = [];
  #certificateErrors = new Map<string, string>();
  /** What a refused certificate has ended, until its error page is on its way. */
  #refused: Navigation | undefined;

  constructor(frames: FrameTree, sessions: PageSessions) {
    super();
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

  /** Whether the document is the engine's own about a load that has failed. */
  get showsFailure(): boolean {
    return this.#committed?.error !== undefined;
  }

  /** Where a window that has shown nothing yet is on its way to, "" if nowhere. */
  get firstUrl(): string {
    return this.url ? '' : (this.#mainMoves.at(-1)?.url ?? '');
  }

  /** Meanwhile the page's own session answers hardly anything. */
  get isMovingMainFrame(): boolean {
    return this.#mainMoves.length > 0;
  }

  get #mainMoves(): Navigation[] {
    return [...this.#current.values()].filter(({ isMainFrame }) => isMainFrame);
  }

  /** Whether the main frame is on its way to an address. */
  leadsTo(url: string): boolean {
    const without = (address: string) => address.split('#')[0];
    return this.#mainMoves.some((navigation) => without(navigation.url) === without(url));
  }

  find(loaderId: string | undefined): Navigation | undefined {
    return this.#current.get(loaderId ?? '');
  }

  /** The application has refused it: nothing more will be heard of it. */
  drop({ loaderId }: Navigation): void {
    this.#current.delete(loaderId);
  }

  /** The page has refused to be left: the engine says nothing of it. */
  stay(): void {
    for (const navigation of this.#mainMoves) {
      this.#current.delete(navigation.loaderId);
      this.#fail(navigation, 'net::ERR_ABORTED');
      this.left(navigation.frame.frameToken);
    }
  }

  /** A refused certificate ends a load as if somebody had cancelled it: the reason is kept here. */
  noteCertificate(url: string, error: string | undefined): void {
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
      this.#asked.set(frameId, { url, by: isWithin ? nearest : this.#frames.shownBy(session) });
    });
    session.on('Page.frameStartedNavigating', (event) => this.#started(event));
    session.on('Page.frameStartedLoading', ({ frameId }) => this.#entered(frameId));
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
    if (session.readyFrame) void this.#awaitReady(session, session.readyFrame);
    if (!isPage) return;
    session.on('Inspector.targetCrashed', () => {
      for (const id of [...this.#loadingFrames]) this.left(id);
    });
    session.on('Page.domContentEventFired', () => {
      if (this.url) this.emit('dom-ready');
    });
    // Also for the page that stands for a failed load, as in Electron.
    session.on('Page.loadEventFired', () => {
      const navigation = this.#committed;
      if (!navigation) return;
      // What the application does next may already make a second entry.
      void this.#sessions.order.hold(this.history.begun, () => this.emit('loaded', navigation));
    });
  }

  #started(event: Protocol.Page.FrameStartedNavigatingEvent): void {
    const { frameId, loaderId, navigationType } = event;
    const frame = this.#frames.get(frameId);
    if (!frame || this.pastDocument !== undefined || event.url === NOWHERE) return;
    if (this.#refused?.frame === frame) {
      const refused = this.#refused;
      this.#refused = undefined;
      this.#current.delete(refused.loaderId);
      // The same once more, for its error page alone: nobody hears of that.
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
    this.#asked.delete(frameId);
    if (navigation.isSameDocument) {
      this.#movingWithin.add(frameId);
    } else {
      this.#current.set(loaderId, navigation);
      this.#entered(frameId);
    }
    this.emit('started', navigation);
  }

  /** Loads an address for the application, which needn't be asked about it. */
  async lead<T>(url: string, load: () => Promise<T>): Promise<T> {
    const address = URL.parse(url)?.href ?? url;
    this.#own.push(address);
    try {
      return await load();
    } finally {
      // In its turn, since the start may not have been told yet.
      this.#sessions.order.run(() => this.#own.splice(this.#own.indexOf(address), 1));
    }
  }

  /**
   * A frame in another process says that it wants to lead the page away, but at times too late. So
   * what the application hasn't asked for counts as the page's doing.
   */
  #initiatorOf(
    { frameId, url, navigationType }: Protocol.Page.FrameStartedNavigatingEvent,
    frame: WebFrameMain,
  ): WebFrameMain | null {
    const asked = this.#asked.get(frameId);
    const announced = asked?.url === url ? asked.by : null;
    if (navigationType !== 'differentDocument') return announced;
    if (this.#own.includes(url)) return null;
    return announced ?? (this.#own.length === 0 ? frame : null);
  }

  /** Nobody is to hear any more. */
  end(): void {
    this.#loadingFrames.clear();
  }

  /** A document that was there before its session says nothing of its end. */
  async #awaitReady(session: Session, frameId: string): Promise<void> {
    const expression = `document.readyState === 'complete' || new Promise((resolve) => {
      addEventListener('load', resolve);
    }).then(() => 0)\n//# sourceURL=shell-internal:ready`;
    await session.send('Runtime.evaluate', { expression, awaitPromise: true }).catch(() => {});
    this.#sessions.order.run(() => this.#stopped(frameId));
  }

  #entered(frameId: string): void {
    // The process of a document that is gone may still tell of the frames in it: nobody would stop them.
    if (this.pastDocument !== undefined || !this.#frames.get(frameId)) return;
    const wasLoading = this.isLoading;
    this.#loadingFrames.add(frameId);
    if (!wasLoading) this.emit('loading', true);
  }

  #stopped(frameId: string): void {
    // The page itself has an event of its own for that.
    const isMain = this.#frames.isMain(frameId);
    if (!isMain) this.emit('frame-loaded');
    // A page that is on its way elsewhere by now goes on loading.
    if (!isMain || !this.isMovingMainFrame) this.left(frameId);
  }

  /** The frame loads no more, or is gone. */
  left(frameId: string): void {
    if (this.#loadingFrames.delete(frameId) && !this.isLoading) this.emit('loading', false);
  }

  #requestFailed(requestId: string, errorText: string, cancelled: boolean): void {
    const navigation = this.#current.get(requestId);
    // Else the page that tells of the error is on its way.
    if (!navigation || navigation.error) return;
    const certificateError = this.#certificateErrors.get(new URL(navigation.url).origin);
    navigation.error = certificateError ?? errorText;
    // A refused certificate ends like a cancelled load; any other error still commits its page.
    if (!cancelled && !certificateError) return;
    if (certificateError && navigation.isMainFrame) return this.#showError(navigation);
    this.#current.delete(requestId);
    if (certificateError) this.#fail(navigation, certificateError);
  }

  /** Else the old document would stay, under the name of the refused server. */
  #showError(navigation: Navigation): void {
    if (this.#mainMoves.at(-1) !== navigation)
      return void this.#current.delete(navigation.loaderId);
    this.#refused = navigation;
    this.#sessions.page?.post('Page.navigate', { url: addressInEngine(navigation.url) });
  }

  #fail(navigation: Navigation, errorText: string): void {
    const description = errorText.replace(/^net::/, '');
    this.emit('failed', navigation, { code: netErrorCode(description), description });
  }

  #navigated(frame: Protocol.Page.Frame): void {
    // The page about a failed load stands under that one's address.
    const url = addressInApplication(frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? ''));
    this.#frames.navigated({ ...frame, url });
    const navigation = this.#current.get(frame.loaderId);
    this.#current.delete(frame.loaderId);
    if (!navigation) return;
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

  /** The application may ask for the history as soon as it hears of an address. */
  #tellWithHistory(url: string, tell: () => void): void {
    void this.#sessions.order.hold(this.history.committed(url), tell);
  }

  #movedWithin(frameId: string, url: string): void {
    const frame = this.#frames.get(frameId);
    if (!frame || this.pastDocument !== undefined) return;
    this.#frames.movedWithin(frameId, url);
    const isMainFrame = this.#frames.isMain(frameId);
    if (isMainFrame) this.url = url;
    const loaderId = this.#committed?.loaderId ?? '';
    const move = { url, frame, isMainFrame, isSameDocument: true, initiator: frame, loaderId };
    // The engine tells only of the moves that it makes itself.
    if (!this.#movingWithin.delete(frameId)) this.emit('started', move);
    const tell = () => this.emit('moved-within', move);
    if (isMainFrame) this.#tellWithHistory(url, tell);
    else tell();
  }
}
