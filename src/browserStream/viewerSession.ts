import { timingSafeEqual } from 'node:crypto';
import type { WcvTabEntry } from '../builtinBrowser/tabs/tab.ts';
import type { CaptureSessionState } from './capture/captureMessages.ts';
import type { CaptureWindowManager } from './capture/captureWindowManager.ts';
import { isValidControlToken } from './wire/ids.ts';

/** The longest time for which a viewer can renew its session or its control of the tab. */
const BROWSER_VIEWER_SESSION_TTL_MS = 30_000;
/** How long a lease goes on after the time that the viewer was told, so that late renewals still count. */
const BROWSER_VIEWER_HOST_LEASE_GRACE_MS = 10_000;

/** The end of a viewer's session or of its control of the tab, in milliseconds since the epoch. */
export interface Lease {
  /** The end that the viewer is told. */
  clientExpiresAtMs: number;
  expiresAtMs: number;
}

export interface ControlGrant extends Lease {
  token: string;
}

export const leaseUntil = (clientExpiresAtMs: number): Lease => ({
  clientExpiresAtMs,
  expiresAtMs: clientExpiresAtMs + BROWSER_VIEWER_HOST_LEASE_GRACE_MS,
});

/**
 * The end of a lease, in milliseconds since the epoch, for a requested one. 0 asks for the latest possible.
 */
export function clientDeadline(requested: bigint, now: number): number {
  const latest = now + BROWSER_VIEWER_SESSION_TTL_MS;
  return requested > 0n ? Math.min(Number(requested), latest) : latest;
}

/**
 * Whether a lease has ended. One that still has far more time than any lease is given has outlived a
 * clock that was set back; by less than the grace, clocks are put right all the time.
 */
export const isOver = ({ expiresAtMs }: Lease, now: number): boolean =>
  now >= expiresAtMs ||
  expiresAtMs - now > BROWSER_VIEWER_SESSION_TTL_MS + 2 * BROWSER_VIEWER_HOST_LEASE_GRACE_MS;

/** A session whose offer has been accepted. */
export type OpenViewerSession = ViewerSession & Required<Pick<ViewerSession, 'tab' | 'lease'>>;

/** The session of one remote viewer, who sees one tab. */
export class ViewerSession {
  readonly sessionId: string;
  readonly rootId: string;
  /** Undefined for a viewer that only reads screenshots. */
  readonly capture?: CaptureWindowManager;
  /** The tab with its present page. The session ends when the tab gets another page. */
  tab?: Pick<WcvTabEntry, 'tabKey' | 'guest'>;
  /** Undefined while the viewer's offer is under way. */
  lease?: Lease;
  controlGrant?: ControlGrant;
  /** The reason for the session's end, once it has ended. */
  ended?: Error;
  /** The last screenshot under way. They are taken one after the other, as each needs much memory. */
  lastRead: Promise<unknown> = Promise.resolve();
  unwatchTab = () => {};
  /** The tab's state that the capture page was last sent: each part as JSON. */
  readonly #sentState = new Map<string, string>();
  #isSending = false;

  constructor(sessionId: string, rootId: string, capture?: CaptureWindowManager) {
    this.sessionId = sessionId;
    this.rootId = rootId;
    this.capture = capture;
  }

  holdsToken(token: string): boolean {
    const own = this.controlGrant?.token;
    if (!own || !isValidControlToken(token)) return false;
    const [given, expected] = [Buffer.from(token), Buffer.from(own)];
    return given.length === expected.length && timingSafeEqual(given, expected);
  }

  /**
   * Whether the tab's state can be sent now. Not while the capture page hasn't taken the last one: the
   * sessions' next regular check makes up for changes in between.
   */
  get canSendState(): boolean {
    return this.capture !== undefined && this.lease !== undefined && !this.#isSending;
  }

  /** Sends the viewer those parts of the tab's state that have changed. */
  async sendState(state: CaptureSessionState): Promise<void> {
    const tabMeta = { ...state.tabMeta, remoteControlGranted: this.controlGrant !== undefined };
    const changes = this.takeChanges({ ...state, tabMeta });
    if (Object.keys(changes).length === 0) return;
    this.#isSending = true;
    await this.capture?.updateState(this.sessionId, changes).catch(() => {});
    this.#isSending = false;
  }

  /** Returns the parts of the state that have changed since the last call. */
  takeChanges(state: CaptureSessionState): Partial<CaptureSessionState> {
    const changes = Object.entries(state).filter(([part, value]) => {
      const text = JSON.stringify(value);
      const hasChanged = this.#sentState.get(part) !== text;
      this.#sentState.set(part, text);
      return hasChanged;
    });
    return Object.fromEntries(changes);
  }
}
