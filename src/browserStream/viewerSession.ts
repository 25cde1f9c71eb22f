import { timingSafeEqual } from 'node:crypto';
import type { WcvTabEntry } from '../builtinBrowser/tabs/tab.ts';
import type { CaptureSessionState } from './capture/captureMessages.ts';
import type { CaptureWindowManager } from './capture/captureWindowManager.ts';
import { isValidControlToken } from './wire/ids.ts';

/** The longest time that a viewer gets at once. */
const BROWSER_VIEWER_SESSION_TTL_MS = 30_000;
/** A viewer that asks again in the last moment is not cut off. */
const BROWSER_VIEWER_HOST_LEASE_GRACE_MS = 10_000;

/** Until when a viewer has something, in milliseconds since the epoch. */
export interface Lease {
  /** What the viewer is told. */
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

/** The deadline for a viewer that asks for this one; 0 asks for the latest that there is. */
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

/** A session whose viewer has been let in. */
export type OpenViewerSession = ViewerSession & Required<Pick<ViewerSession, 'tab' | 'lease'>>;

/** One viewer and its tab. */
export class ViewerSession {
  readonly sessionId: string;
  readonly rootId: string;
  /** Absent for a viewer that only reads single pictures. */
  readonly capture?: CaptureWindowManager;
  /** The session is for this page only, not for another one under the same key. */
  tab?: Pick<WcvTabEntry, 'tabKey' | 'guest'>;
  /** Absent while the viewer's offer is under way. */
  lease?: Lease;
  controlGrant?: ControlGrant;
  /** Why it is over. */
  ended?: Error;
  /** The viewer's pictures are taken one after the other, as each needs much memory. */
  lastRead: Promise<unknown> = Promise.resolve();
  unwatchTab = () => {};
  /** What the capture page knows of the tab: each part as JSON. */
  readonly #told = new Map<string, string>();
  #isTelling = false;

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
   * Whether there is somebody to tell of the tab. Not while the capture page is busy with the last
   * news, however often the tab changes: the next look at it makes up for the rest.
   */
  get isListening(): boolean {
    return this.capture !== undefined && this.lease !== undefined && !this.#isTelling;
  }

  /** Tells the viewer what is new. */
  async tell(state: CaptureSessionState): Promise<void> {
    const tabMeta = { ...state.tabMeta, remoteControlGranted: this.controlGrant !== undefined };
    const news = this.takeChanges({ ...state, tabMeta });
    if (Object.keys(news).length === 0) return;
    this.#isTelling = true;
    await this.capture?.updateState(this.sessionId, news).catch(() => {});
    this.#isTelling = false;
  }

  /** Gives the parts that the capture page didn't know. */
  takeChanges(state: CaptureSessionState): Partial<CaptureSessionState> {
    const news = Object.entries(state).filter(([part, value]) => {
      const text = JSON.stringify(value);
      const isNew = this.#told.get(part) !== text;
      this.#told.set(part, text);
      return isNew;
    });
    return Object.fromEntries(news);
  }
}
