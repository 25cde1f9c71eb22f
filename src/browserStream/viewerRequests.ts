/*
 * Answers the requests that remote viewers make about browser tabs: listing them, opening,
 * renewing and closing a session, reading screenshots, and taking, using and releasing control. A
 * request is validated first, then matched to its session and tab, and only then handed to the
 * snapshot controller, the tab driver or the capture window. An offer has to succeed before the
 * operations that look up an open session can. Since sessions, tabs and Hub windows may go away
 * during any wait, the slow operations check again afterwards.
 */
import type { MessageInitShape } from '@bufbuild/protobuf';
import type { BlobInit } from '../actuator/contract.ts';
import {
  BrowserViewerControlAction as Action,
  type BrowserViewerRequest,
  type BrowserViewerResultSchema,
  type BrowserViewerRequest_Control as Control,
  type BrowserViewerRequest_Offer as Offer,
  type BrowserViewerRequest_ReadFrame as ReadFrame,
  type BrowserViewerRequest_ReleaseControl as ReleaseControl,
  type BrowserViewerRequest_Renew as Renew,
  type BrowserViewerRequest_TakeControl as TakeControl,
} from '../actuator/proto/gen/browser_viewer_pb.js';
import type { WcvTabEntry } from '../builtinBrowser/tabs/tab.ts';
import type { IceServer } from './capture/captureMessages.ts';
import type { CaptureWindowManager } from './capture/captureWindowManager.ts';
import { failed, invalid, Refusal } from './refusal.ts';
import { parseControlOperation } from './tabs/tabActions.ts';
import type { BrowserViewerTabDriver } from './tabs/tabDriver.ts';
import type { BrowserViewerTabSnapshotController } from './tabs/tabSnapshot.ts';
import {
  clientDeadline,
  leaseUntil,
  type OpenViewerSession,
  type ViewerSession,
} from './viewerSession.ts';
import type { ViewerSessions } from './viewerSessions.ts';
import {
  belongsToConversation,
  isValidRootConversationId,
  isValidViewerSessionId,
} from './wire/ids.ts';
import { validateBrowserViewerIceServers, validateBrowserViewerSdp } from './wire/offerChecks.ts';
import { MAX_BLOB_DIMENSION_PX } from './wire/wireLimits.ts';

/** The fields of a successful result, and the screenshot that goes with it. */
export type Answer = Omit<MessageInitShape<typeof BrowserViewerResultSchema>, '$typeName'> & {
  /**
   * Apart from the message's own fields; only readFrame fills it.
   */
  blobs?: BlobInit[];
};

/**
 * The session and conversation that a request names. Each operation checks them itself, since the errors
 * differ.
 */
export interface Caller {
  rootId: string;
  sessionId: string;
  /** Whether the viewer has given up waiting for the answer. */
  isAbandoned: () => boolean;
}

interface ViewerRequestsOptions {
  snapshot: BrowserViewerTabSnapshotController;
  driver: BrowserViewerTabDriver;
  sessions: ViewerSessions;
  capture: CaptureWindowManager;
  now: () => number;
  /** Throws if no local Hub window is open. */
  requireHost: () => void;
}

/** Carries out viewers' requests. If several checks fail, the first one decides the error. */
export class ViewerRequests {
  readonly #options: ViewerRequestsOptions;

  constructor(options: ViewerRequestsOptions) {
    this.#options = options;
  }

  /**
   * Being async, it turns errors that the synchronous operations throw into rejections, so callers
   * have one way to handle failure.
   */
  async answer(caller: Caller, { op }: BrowserViewerRequest): Promise<Answer> {
    switch (op.case) {
      case 'listTabs':
        return this.#listTabs(caller);
      case 'offer':
        return this.#offer(caller, op.value);
      case 'renew':
        return this.#renew(caller, op.value);
      case 'close':
        return this.#close(caller);
      case 'readFrame':
        return this.#readFrame(caller, op.value);
      case 'takeControl':
        return this.#takeControl(caller, op.value);
      case 'releaseControl':
        return this.#releaseControl(caller, op.value);
      case 'control':
        return this.#control(caller, op.value);
      case undefined:
        throw invalid('Unknown browser_viewer operation');
    }
  }

  /**
   * Needs neither a session nor an open Hub window: without a window the list is simply empty.
   */
  #listTabs({ rootId }: Caller): Answer {
    if (!isValidRootConversationId(rootId)) throw invalid('Invalid rootConversationId');
    return { tabs: this.#options.snapshot.listConversationTabs(rootId) };
  }

  /**
   * Opens a session in three steps: `begin` registers it, #openView attaches it to a pinned tab,
   * and `open` gives it a lease. A failure after the first step ends and removes the session
   * again.
   */
  async #offer(caller: Caller, { tabId, sdp, iceServers, expiresUnixMs }: Offer): Promise<Answer> {
    const { rootId, sessionId } = caller;
    const { sessions, snapshot, capture, now, requireHost } = this.#options;
    // An empty tabId leaves the choice of the tab to the snapshot controller. An expiry of 0n is
    // let through without a look at the clock; any other must lie ahead.
    const isValid =
      isValidCaller(caller) &&
      (tabId === '' || belongsToConversation(tabId, rootId)) &&
      (expiresUnixMs === 0n || this.#isAhead(expiresUnixMs));
    if (!isValid) throw invalid('Invalid browser_viewer offer');
    if (sdp && !validateBrowserViewerSdp(sdp)) throw new Refusal('INVALID_SDP', 'Bad SDP');
    const servers = validateBrowserViewerIceServers(iceServers);
    if (!servers) throw new Refusal('INVALID_SDP', 'Invalid ICE servers');
    requireHost();
    // Begun before the wait for the tab, so that the session can be ended meanwhile;
    // `session.ended` then holds the reason. The capture window is passed on only if there is an
    // SDP to answer.
    const session = sessions.begin(sessionId, rootId, sdp ? capture : undefined);
    try {
      const openView = (entry: WcvTabEntry) => this.#openView(session, entry, sdp, servers);
      const opened = await snapshot.withPinnedOfferTab(rootId, tabId, openView);
      // A viewer that won't get the answer would never renew the session.
      if (session.ended || !sessions.entryOf(session) || caller.isAbandoned()) throw tabReplaced();
      // The clock is read anew, as opening the view may have taken seconds since the expiry was
      // checked.
      sessions.open(session, leaseUntil(clientDeadline(expiresUnixMs, now())));
      return { answerSdp: opened.result, tab: opened.tab };
    } catch (error) {
      // If the session was ended meanwhile, that reason is reported, as the caught error may just
      // be a consequence of it.
      const why = session.ended ?? (error as Error);
      sessions.end(session, why);
      sessions.remove(session);
      throw why;
    }
  }

  /** Returns the answer to the viewer's SDP, or '' for a viewer that only reads screenshots. */
  async #openView(
    session: ViewerSession,
    entry: WcvTabEntry,
    offerSdp: string,
    iceServers: IceServer[],
  ): Promise<string> {
    // Bringing the tab back from eviction may have taken a while.
    if (session.ended) throw session.ended;
    const { sessions, snapshot, driver, capture } = this.#options;
    // Comes before the return for viewers without SDP, because their later requests also need a
    // session that has its tab.
    sessions.attach(session, entry);
    if (!offerSdp) return '';
    const { sessionId } = session;
    const initialState = snapshot.buildCaptureSessionState(entry);
    // The result isn't used, since the whole initial state goes to the capture window below.
    session.takeChanges(initialState);
    const answerSdp = await capture
      .openSession(
        entry.guest,
        { sessionId, offerSdp, iceServers, initialState },
        {
          onViewerMessage: (message) => {
            // The token comes with each message, and the check runs when the driver asks, on
            // arrival and again at the message's turn. Control that is lost in between therefore
            // stops the message.
            const mayControl = () => sessions.hasControl(session, message.controlToken ?? '');
            // Not awaited: the driver orders the messages itself and swallows the errors of queued
            // ones.
            void driver.handleViewerMessage(entry.tabKey, message, mayControl);
          },
          onEnded: (reason) => sessions.end(session, failed(reason)),
        },
      )
      .catch((error) => {
        // If the session has lost its tab, that is the more useful reason than whatever the
        // capture window reported.
        throw sessions.entryOf(session) ? error : tabReplaced();
      });
    if (validateBrowserViewerSdp(answerSdp, false)) return answerSdp;
    throw new Refusal('INVALID_SDP', 'Invalid host answer SDP');
  }

  /**
   * Extends the session's lease, and with it the control that the session may hold. Unlike an
   * offer, a renewal needs a real expiry: 0n is never ahead of the clock and is refused.
   */
  #renew(caller: Caller, { expiresUnixMs }: Renew): Answer {
    if (!isValidCaller(caller) || !this.#isAhead(expiresUnixMs)) {
      throw invalid('Invalid browser_viewer renew');
    }
    const session = this.#findSession(caller);
    const lease = leaseUntil(clientDeadline(expiresUnixMs, this.#options.now()));
    session.lease = lease;
    if (!session.controlGrant) return { controlActive: false };
    // Copies the new times into the existing grant, whose other fields stay as they are, so the
    // viewer goes on with the token it has.
    Object.assign(session.controlGrant, lease);
    return { controlActive: true, controlExpiresUnixMs: BigInt(lease.clientExpiresAtMs) };
  }

  /**
   * Doesn't look the session up first, and answers with an empty result.
   */
  #close(caller: Caller): Answer {
    if (!isValidCaller(caller)) throw invalid('Invalid browser_viewer close');
    this.#options.sessions.close(caller.sessionId, caller.rootId);
    return {};
  }

  async #readFrame(caller: Caller, request: ReadFrame): Promise<Answer> {
    const { tabId, maxWidthPx, maxHeightPx } = request;
    // One side above the limit is enough to refuse. A 0 passes, and readFrame puts its default
    // limit in its place.
    if (Math.max(maxWidthPx, maxHeightPx) > MAX_BLOB_DIMENSION_PX) {
      throw invalid('Invalid readFrame request');
    }
    const session = this.#authorize(caller, tabId);
    const { snapshot, requireHost } = this.#options;
    // Screenshots of one session are taken one after the other. The session is checked again at
    // the read's turn, since it may have ended, or the viewer given up, while earlier reads ran.
    const read = session.lastRead.then(() => {
      if (session.ended || caller.isAbandoned()) throw unknownSession();
      return snapshot.readFrame(tabId, maxWidthPx, maxHeightPx);
    });
    // The chain goes on from a promise that can't reject, or one failed screenshot would make all
    // later ones of the session fail. The caller still gets the error through `read`.
    session.lastRead = read.catch(() => {});
    const { tab, frame } = await read;
    requireHost();
    return { tab, blobs: [frame] };
  }

  async #takeControl(caller: Caller, { tabId, expiresUnixMs }: TakeControl): Promise<Answer> {
    if (expiresUnixMs !== 0n && !this.#isAhead(expiresUnixMs)) {
      throw invalid('Invalid takeControl request');
    }
    const session = this.#authorize(caller, tabId);
    const { driver, sessions, requireHost } = this.#options;
    // The callback runs in the tab's queue once the agent has stopped. It has no await, so nothing
    // can change between its checks and the grant. A Refusal thrown in it reaches the viewer
    // unchanged.
    return driver.takeControlTab(tabId, (tab) => {
      // Stopping the agent may have taken a while.
      requireHost();
      // Precedes the check of `session.ended`, so that a session which ends in the sweep gets no
      // control.
      sessions.sweep();
      if (session.ended || caller.isAbandoned()) {
        throw new Refusal('UNKNOWN_SESSION', 'Viewer session closed during takeControl');
      }
      sessions.requireTab(session, 'Browser tab closed during takeControl');
      const { token, clientExpiresAtMs } = sessions.grantControl(session, expiresUnixMs);
      const controlExpiresUnixMs = BigInt(clientExpiresAtMs);
      return { tab, controlToken: token, controlExpiresUnixMs, controlActive: true };
    });
  }

  #releaseControl(caller: Caller, { tabId, controlToken }: ReleaseControl): Answer {
    const session = this.#authorize(caller, tabId);
    // Control is revoked by tab, so without this check a session could take it away from another
    // one.
    this.#requireControl(session, controlToken);
    this.#options.sessions.revokeControl(tabId);
    return {};
  }

  async #control(caller: Caller, control: Control): Promise<Answer> {
    const { tabId, action, controlToken } = control;
    // Protobuf enums can arrive with numbers that the enum doesn't define. `in` finds the known
    // ones through the enum's reverse mapping from number to name.
    if (action === Action.UNSPECIFIED || !(action in Action)) {
      throw invalid('Invalid control request');
    }
    const session = this.#authorize(caller, tabId);
    // Any viewer with a session on the tab may stop the agent, even without control. The driver
    // makes the same exception for 'stop'.
    if (action !== Action.STOP) this.#requireControl(session, controlToken);
    const operation = parseControlOperation(control);
    if (!operation) throw invalid('Invalid controlTab action or fields');
    const { driver, sessions, requireHost } = this.#options;
    // Asked by the driver at the action's turn, since the check above may be outdated after a wait
    // in the queue. An action whose viewer has given up isn't carried out either.
    const mayControl = () => !caller.isAbandoned() && sessions.hasControl(session, controlToken);
    const tab = await driver.controlTab(tabId, operation, mayControl);
    requireHost();
    return { tab };
  }

  /** Returns the caller's session, which must be for that tab. */
  #authorize(caller: Caller, tabId: string): OpenViewerSession {
    if (!isValidCaller(caller) || !belongsToConversation(tabId, caller.rootId)) {
      throw invalid('Invalid session or tabId');
    }
    this.#options.requireHost();
    const session = this.#findSession(caller);
    // A session that is open on another tab gets the same error as one that doesn't exist.
    if (session.tab.tabKey !== tabId) throw unknownSession();
    this.#options.sessions.requireTab(session);
    return session;
  }

  /**
   * Looks for the session by both ids, so knowing a session's id isn't enough from another
   * conversation.
   */
  #findSession({ sessionId, rootId }: Caller): OpenViewerSession {
    const session = this.#options.sessions.find(sessionId, rootId);
    if (!session) throw unknownSession();
    return session;
  }

  #requireControl(session: ViewerSession, token: string): void {
    if (this.#options.sessions.hasControl(session, token)) return;
    throw new Refusal('CONTROL_REQUIRED', 'Active control lease required');
  }

  #isAhead(unixMs: bigint): boolean {
    // BigInt throws on fractions, hence the truncation. The comparison is strict: at 1000.9 ms,
    // 1001n lies ahead but 1000n doesn't.
    return unixMs > BigInt(Math.trunc(this.#options.now()));
  }
}

/**
 * Functions rather than shared errors, so that each throw has an error and a stack trace of its
 * own.
 */
const tabReplaced = () => new Refusal('TAB_NOT_FOUND', 'Tab closed or replaced');
const unknownSession = () => new Refusal('UNKNOWN_SESSION', 'Unknown viewer session');

const isValidCaller = ({ rootId, sessionId }: Caller): boolean =>
  isValidRootConversationId(rootId) && isValidViewerSessionId(sessionId);
