import type {
  Event,
  WebContentsDidStartNavigationEventParams,
  WebContentsWillFrameNavigateEventParams,
  WebContentsWillRedirectEventParams,
} from 'electron';
import { ERR_ABORTED } from '../../util/netErrors.ts';
import type { GuestContext } from '../configuredGuests.ts';
import { getArmedGuestDownloadDirectory } from '../downloads/agentMarks.ts';
import { BUILTIN_PDF_VIEWER_RE } from '../frames/extensionFrames.ts';
import type { GuestPopups } from '../popups/guestPopups.ts';
import { isLoopbackOrigin } from '../urls/hostClasses.ts';
import { validateWebviewNavigationUrl } from '../urls/navigationPolicy.ts';
import { isExternalOnlyAuthUrl } from '../urls/signInUrls.ts';
import { extractHttpOrigin, isBlankPopupUrl } from '../urls/webOrigins.ts';
import { getOpenerOrigin } from './openerOrigin.ts';

/** How long after a load began its PDF still goes to the download folder that the agent had then. */
const IN_FLIGHT_ARMED_DIR_TTL_MS = 60_000;

/** Whether no server is asked for the address: a page has made the document, or it is the engine's PDF viewer. */
export const isServerless = (url: string) =>
  /^(about|blob|data):/i.test(url) || BUILTIN_PDF_VIEWER_RE.test(url);

/** Cancels a guest's navigations to addresses that it may not load, and keeps track of what it loads. */
export class GuestNavigationChecks {
  readonly #context: GuestContext;
  readonly #popups: GuestPopups;
  #hasCommitted = false;
  /** Origin of the main frame's current load, as of the last redirect that was allowed. */
  #inFlightOrigin: string | undefined;
  /** Origin of the failed load, while the engine shows its error page. */
  #failedOrigin: string | undefined;
  #initialUncommittedOrigin: string | undefined;
  #inFlightArmedDir: { folder: string; capturedMs: number } | undefined;

  constructor(context: GuestContext, popups: GuestPopups) {
    this.#context = context;
    this.#popups = popups;
  }

  /** Origin of the first load in a new guest, until that shows a document. */
  get initialUncommittedOrigin(): string | undefined {
    const isKnown = this.#hasCommitted || getOpenerOrigin(this.#context.guest) !== undefined;
    return isKnown ? undefined : this.#initialUncommittedOrigin;
  }

  /** Takes the agent's download folder as it was when the current load began. With `peek` it isn't used up. */
  takeInFlightArmedDir({ peek } = { peek: false }): string | undefined {
    const captured = this.#inFlightArmedDir;
    if (!captured) return undefined;
    const isOver = this.#context.now() - captured.capturedMs > IN_FLIGHT_ARMED_DIR_TTL_MS;
    if (isOver || !peek) this.#inFlightArmedDir = undefined;
    return isOver ? undefined : captured.folder;
  }

  onNavigationStart(navigation: WebContentsDidStartNavigationEventParams): void {
    const { url, isMainFrame, isSameDocument, initiator } = navigation;
    if (!isMainFrame) return;
    this.#popups.closeActivePopupsIfCrossOrigin(url);
    if (isSameDocument) return;
    const { guest, webContentsId, guestExternalAuthGate, now } = this.#context;
    guestExternalAuthGate.onMainFrameNavigationStarted(Boolean(initiator));
    const folder = getArmedGuestDownloadDirectory(webContentsId);
    this.#inFlightArmedDir = folder === undefined ? undefined : { folder, capturedMs: now() };
    this.#inFlightOrigin = extractHttpOrigin(url);
    const isFirst = !this.#hasCommitted && this.#initialUncommittedOrigin === undefined;
    if (isFirst && !isBlankPopupUrl(url) && getOpenerOrigin(guest) === undefined) {
      this.#initialUncommittedOrigin = this.#inFlightOrigin ?? 'null';
    }
  }

  onNavigationRequest(event: Event<WebContentsWillFrameNavigateEventParams>): void {
    this.#judge(event, false);
  }

  onRedirectRequest(event: Event<WebContentsWillRedirectEventParams>): void {
    this.#judge(event, true);
  }

  onDocumentCommit(url: string): void {
    const { guestUserActivation, guestExternalAuthGate } = this.#context;
    // A click in one document never opens popups for the next.
    guestUserActivation.clear();
    guestExternalAuthGate.onCommittedRealNavigation();
    this.#popups.closeActivePopupsIfCrossOrigin(url);
    this.#inFlightOrigin = undefined;
    this.#failedOrigin = undefined;
    if (isBlankPopupUrl(url)) return;
    this.#hasCommitted = true;
    this.#initialUncommittedOrigin = undefined;
  }

  onLoadFailure(errorCode: number, isMainFrame: boolean): void {
    if (errorCode === ERR_ABORTED || !isMainFrame) return;
    this.#failedOrigin = this.#inFlightOrigin;
    this.#endInFlight();
  }

  onLoadingStopped(): void {
    this.#inFlightArmedDir = undefined;
    this.#context.guestExternalAuthGate.onInFlightReset();
  }

  /** Cancels the navigation if it isn't allowed. Neither the page nor its user is told. */
  #judge(event: Event<WebContentsWillFrameNavigateEventParams>, isRedirect: boolean): void {
    const { url, isMainFrame } = event;
    const { guestExternalAuthGate } = this.#context;
    if (isExternalOnlyAuthUrl(url)) {
      event.preventDefault();
      if (!isMainFrame) return;
      this.#inFlightOrigin = undefined;
      guestExternalAuthGate.handleExternalOnlyAuthNavigation(url, { isRedirect });
      return;
    }
    if (!isMainFrame && isServerless(url)) return;
    if (!validateWebviewNavigationUrl(url, this.#validationOrigin(url, isRedirect)).allowed) {
      event.preventDefault();
      if (isMainFrame) this.#endInFlight();
      return;
    }
    if (!isMainFrame) return;
    if (!isRedirect) guestExternalAuthGate.onWillNavigateAllowed();
    this.#popups.closeActivePopupsIfCrossOrigin(url);
    this.#inFlightOrigin = extractHttpOrigin(url);
  }

  /** The origin whose rights the navigation has. */
  #validationOrigin(url: string, isRedirect: boolean): string | undefined {
    const opener = getOpenerOrigin(this.#context.guest);
    // An error page has an opaque origin. Once the server is back, its page has the same rights as before.
    const base = opener === 'null' ? (this.#failedOrigin ?? opener) : opener;
    const previousHop = isRedirect ? this.#inFlightOrigin : undefined;
    // A redirect by a server on this machine gives a remote page no further rights.
    if (base !== undefined)
      return previousHop && !isLoopbackOrigin(previousHop) ? previousHop : base;
    // A guest whose document has no origin has no rights.
    return this.#hasCommitted ? undefined : (previousHop ?? extractHttpOrigin(url));
  }

  #endInFlight(): void {
    this.#inFlightOrigin = undefined;
    this.#context.guestExternalAuthGate.onInFlightReset();
  }
}
