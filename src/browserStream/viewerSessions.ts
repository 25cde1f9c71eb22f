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

/** Of all conversations together, those that are still opening too. */
export const MAX_BROWSER_VIEWER_SESSIONS = 4;
const BROWSER_VIEWER_RECONCILE_INTERVAL_MS = 250;

const isOpen = (session: ViewerSession): session is OpenViewerSession =>
  session.lease !== undefined;
/** Only offers under way hear why their session has ended. */
const tabClosed = () => new Refusal('TAB_NOT_FOUND', 'Tab closed while opening view');
const closedWhileOpening = () => new Refusal('UNKNOWN_SESSION', 'Closed while opening');

/**
 * The sessions of all viewers, and who of them controls a tab. What a tab knows of its viewers is always
 * worked out from the sessions there are, so that no way out can forget to give something back.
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

  /** The conversation's session, if its viewer has been let in. */
  find(sessionId: string, rootId: string): OpenViewerSession | undefined {
    this.sweep();
    const session = this.#sessions.get(sessionId);
    return session && isOpen(session) && session.rootId === rootId ? session : undefined;
  }

  /** Takes a place for an offer. Whatever becomes of the offer, `open` or `remove` must follow. */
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

  /** The tab paints for the viewer from now on, be it hidden. */
  attach(session: ViewerSession, entry: WcvTabEntry): void {
    const { tabKey, guest } = entry;
    session.tab = { tabKey, guest };
    this.#services.registry.setRemoteStreamActive(tabKey, true);
    session.unwatchTab = this.#snapshot.watchTabState(entry, {
      onChange: () => this.#tell(session),
      onTabGone: () => this.end(session, tabClosed()),
    });
  }

  /** Lets the viewer in, for as long as it goes on renewing. */
  open(session: ViewerSession, lease: Lease): void {
    session.lease = lease;
    this.#reconciler ??= setInterval(
      () => this.#reconcile(),
      BROWSER_VIEWER_RECONCILE_INTERVAL_MS,
    ).unref();
  }

  /** An offer under way keeps its place until it has noticed. */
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

  /** The user wants nobody to see the tab any more. */
  disconnectTab(tabKey: string): void {
    for (const session of this.#viewersOf(tabKey)) this.end(session, closedWhileOpening());
  }

  /** The tab, while it still shows the page that the session is for. */
  entryOf({ tab }: ViewerSession): WcvTabEntry | undefined {
    const entry = tab && this.#snapshot.getLiveOwnedEntry(tab.tabKey);
    return entry?.guest === tab?.guest ? entry : undefined;
  }

  /** Without its tab the session is over. */
  requireTab(session: ViewerSession, otherwise = 'Browser tab not found'): WcvTabEntry {
    const entry = this.entryOf(session);
    if (entry) return entry;
    const why = new Refusal('TAB_NOT_FOUND', otherwise);
    this.end(session, why);
    throw why;
  }

  /** Gives the session, and no other, control of its tab: never for longer than it has the tab. */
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
    // Before anybody is told, since that can lead here again.
    this.#dropControl(holder);
    this.#syncControl(tabKey);
  }

  #dropControl(session: ViewerSession): void {
    const { tab, controlGrant } = session;
    session.controlGrant = undefined;
    if (tab && controlGrant) this.#services.controller.releaseInput(tab.tabKey);
  }

  /** Whether the session controls its tab right now, by that token. */
  hasControl(session: ViewerSession, token: string): boolean {
    this.sweep();
    const { registry } = this.#services;
    const { tab, ended } = session;
    if (!tab || ended || !registry.isRemoteControlActive(tab.tabKey)) return false;
    return session.holdsToken(token);
  }

  /** Tells the tab whether a viewer controls it, and its viewers whether they do. */
  #syncControl(tabKey: string): void {
    const viewers = this.#viewersOf(tabKey);
    const isControlled = viewers.some(({ controlGrant }) => controlGrant);
    this.#services.registry.setRemoteControlActive(tabKey, isControlled);
    for (const session of viewers) this.#tell(session);
  }

  #tell(session: ViewerSession): void {
    const entry = session.isListening && this.entryOf(session);
    if (entry) void session.tell(this.#snapshot.buildCaptureSessionState(entry));
  }

  /** Ends every session, and every control, whose time is over. */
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

  /** Ends what has lost its tab, and makes up for changes that nobody has told of. */
  #reconcile(): void {
    this.sweep();
    for (const session of [...this.#sessions.values()].filter(isOpen)) {
      if (this.entryOf(session)) this.#tell(session);
      else this.end(session, tabClosed());
    }
  }

  #viewersOf(tabKey: string): ViewerSession[] {
    return [...this.#sessions.values()].filter(({ tab }) => tab?.tabKey === tabKey);
  }
}
