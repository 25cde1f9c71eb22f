import { randomBytes } from 'node:crypto';
import type { WcvTabEntry } from '../builtinBrowser/tabs/tab.ts';
import type { CaptureWindowManager } from './capture/captureWindowManager.ts';
import { Refusal } from './refusal.ts';
import type { BrowserViewerTabSnapshotController, TabServices } from './tabs/tabSnapshot.ts';
import {
  type ControlGrant,
  clientDeadline,
  isOver,
  type Lease,
  leaseUntil,
  type OpenViewerSession,
  ViewerSession,
} from './viewerSession.ts';

/** Sessions of all conversations together, including those that are still opening. */
export const MAX_BROWSER_VIEWER_SESSIONS = 4;
const BROWSER_VIEWER_RECONCILE_INTERVAL_MS = 250;

const isOpen = (session: ViewerSession): session is OpenViewerSession =>
  session.lease !== undefined;
/** Why a session has ended. Only the answer to an offer that is still under way shows it. */
const tabClosed = () => new Refusal('TAB_NOT_FOUND', 'Tab closed while opening view');
const closedWhileOpening = () => new Refusal('UNKNOWN_SESSION', 'Closed while opening');

/**
 * The sessions of all remote viewers, and which of them controls a tab. Whether a tab is watched or
 * controlled is always worked out from the present sessions, never counted.
 */
export class ViewerSessions {
  readonly #services: TabServices;
  readonly #snapshot: BrowserViewerTabSnapshotController;
  readonly #now: () => number;
  readonly #sessions = new Map<string, ViewerSession>();
  #reconciler: NodeJS.Timeout | undefined;

  constructor(
    services: TabServices,
    snapshot: BrowserViewerTabSnapshotController,
    now: () => number,
  ) {
    this.#services = services;
    this.#snapshot = snapshot;
    this.#now = now;
  }

  /** The conversation's session with the id, if its offer has been accepted. */
  find(sessionId: string, rootId: string): OpenViewerSession | undefined {
    this.sweep();
    const session = this.#sessions.get(sessionId);
    return session && isOpen(session) && session.rootId === rootId ? session : undefined;
  }

  /** Begins a session for an offer. Whatever becomes of the offer, `open` or `remove` must follow. */
  begin(sessionId: string, rootId: string, capture?: CaptureWindowManager): ViewerSession {
    this.sweep();
    if (this.#sessions.has(sessionId)) {
      throw new Refusal('UNKNOWN_SESSION', 'Duplicate viewer session ID');
    }
    if (this.#sessions.size >= MAX_BROWSER_VIEWER_SESSIONS) {
      throw new Refusal('VIEWER_LIMIT', 'Maximum browser viewer sessions reached');
    }
    const session = new ViewerSession(sessionId, rootId, capture);
    this.#sessions.set(sessionId, session);
    return session;
  }

  /** Gives the session its tab, which paints for the viewer from now on, hidden or not. */
  attach(session: ViewerSession, entry: WcvTabEntry): void {
    const { tabKey, guest } = entry;
    session.tab = { tabKey, guest };
    this.#services.registry.setRemoteStreamActive(tabKey, true);
    session.unwatchTab = this.#snapshot.watchTabState(entry, {
      onChange: () => this.#sendState(session),
      onTabGone: () => this.end(session, tabClosed()),
    });
  }

  /** Opens the session, which lasts for as long as the viewer renews its lease. */
  open(session: ViewerSession, lease: Lease): void {
    session.lease = lease;
    this.#reconciler ??= setInterval(
      () => this.#reconcile(),
      BROWSER_VIEWER_RECONCILE_INTERVAL_MS,
    ).unref();
  }

  /** Ends the session. One whose offer is under way is removed by that. */
  end(session: ViewerSession, why: Error): void {
    if (session.ended) return;
    session.ended = why;
    void session.capture?.closeSession(session.sessionId);
    if (session.lease) this.remove(session);
  }

  remove(session: ViewerSession): void {
    const { sessionId, tab } = session;
    this.#sessions.delete(sessionId);
    session.unwatchTab();
    this.#dropControl(session);
    if (this.#sessions.size === 0) {
      clearInterval(this.#reconciler);
      this.#reconciler = undefined;
    }
    if (!tab) return;
    if (this.#viewersOf(tab.tabKey).length > 0) this.#syncControl(tab.tabKey);
    else this.#services.registry.setRemoteStreamActive(tab.tabKey, false);
  }

  endAll(why: Error): void {
    for (const session of [...this.#sessions.values()]) this.end(session, why);
  }

  close(sessionId: string, rootId: string): void {
    this.sweep();
    const session = this.#sessions.get(sessionId);
    if (session?.rootId === rootId) this.end(session, closedWhileOpening());
  }

  /** Ends the sessions of all viewers of the tab, as its user asks. */
  disconnectTab(tabKey: string): void {
    for (const session of this.#viewersOf(tabKey)) this.end(session, closedWhileOpening());
  }

  /** The session's tab, while it has the page that the session is for. */
  entryOf({ tab }: ViewerSession): WcvTabEntry | undefined {
    const entry = tab && this.#snapshot.getLiveOwnedEntry(tab.tabKey);
    return entry?.guest === tab?.guest ? entry : undefined;
  }

  /** Returns the session's tab. If that is gone, ends the session and throws. */
  requireTab(session: ViewerSession, otherwise = 'Browser tab not found'): WcvTabEntry {
    const entry = this.entryOf(session);
    if (entry) return entry;
    const why = new Refusal('TAB_NOT_FOUND', otherwise);
    this.end(session, why);
    throw why;
  }

  /** Gives the session control of its tab, at most until its lease ends, and takes it from other viewers. */
  grantControl(session: OpenViewerSession, requested: bigint): ControlGrant {
    const { tab, lease } = session;
    const now = this.#now();
    const bound = lease.clientExpiresAtMs > now ? lease.clientExpiresAtMs : lease.expiresAtMs;
    const own = leaseUntil(Math.max(now + 1, Math.min(clientDeadline(requested, now), bound)));
    for (const other of this.#viewersOf(tab.tabKey)) {
      if (other !== session) this.#dropControl(other);
    }
    const token = randomBytes(16).toString('hex');
    const expiresAtMs = Math.min(own.expiresAtMs, lease.expiresAtMs);
    session.controlGrant = { ...own, expiresAtMs, token };
    this.#syncControl(tab.tabKey);
    return session.controlGrant;
  }

  revokeControl(tabKey: string): void {
    const holder = this.#viewersOf(tabKey).find(({ controlGrant }) => controlGrant);
    if (!holder) return;
    // First of all, since the registry's listeners can call this again.
    this.#dropControl(holder);
    this.#syncControl(tabKey);
  }

  #dropControl(session: ViewerSession): void {
    const { tab, controlGrant } = session;
    session.controlGrant = undefined;
    if (tab && controlGrant) this.#services.controller.releaseInput(tab.tabKey);
  }

  /** Whether the session controls its tab now, and the token is the right one. */
  hasControl(session: ViewerSession, token: string): boolean {
    this.sweep();
    const { registry } = this.#services;
    const { tab, ended } = session;
    if (!tab || ended || !registry.isRemoteControlActive(tab.tabKey)) return false;
    return session.holdsToken(token);
  }

  /** Updates the tab and its viewers about who controls it. */
  #syncControl(tabKey: string): void {
    const viewers = this.#viewersOf(tabKey);
    const isControlled = viewers.some(({ controlGrant }) => controlGrant);
    this.#services.registry.setRemoteControlActive(tabKey, isControlled);
    for (const session of viewers) this.#sendState(session);
  }

  #sendState(session: ViewerSession): void {
    const entry = session.canSendState && this.entryOf(session);
    if (entry) void session.sendState(this.#snapshot.buildCaptureSessionState(entry));
  }

  /** Ends all sessions and control grants that have expired. */
  sweep(): void {
    const now = this.#now();
    for (const session of [...this.#sessions.values()]) {
      const { tab, lease, controlGrant } = session;
      if (lease && isOver(lease, now)) {
        this.end(session, new Refusal('UNKNOWN_SESSION', 'Unknown viewer session'));
      } else if (tab && controlGrant && isOver(controlGrant, now)) {
        this.#dropControl(session);
        this.#syncControl(tab.tabKey);
      }
    }
  }

  /**
   * Runs regularly: ends sessions without a tab, and sends changes of the state that came without an event.
   */
  #reconcile(): void {
    this.sweep();
    for (const session of [...this.#sessions.values()].filter(isOpen)) {
      if (this.entryOf(session)) this.#sendState(session);
      else this.end(session, tabClosed());
    }
  }

  #viewersOf(tabKey: string): ViewerSession[] {
    return [...this.#sessions.values()].filter(({ tab }) => tab?.tabKey === tabKey);
  }
}
