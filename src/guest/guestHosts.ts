import type { WebContents } from 'electron';
import { onDocumentGone } from './documentEnd.ts';

/** The tab that a guest is. Read anew for each decision, as a living tab may pass to another Hub page. */
export interface GuestHostContext {
  hostSender: WebContents;
  tabKey: string;
  visible: boolean;
  isAgentStepActive: boolean;
  /** A remote viewer controls the tab. */
  remoteControlActive?: boolean;
}

export interface GuestFallbackContext extends GuestHostContext {
  /** The tab isn't the topmost view, so the system's own pickers must not open for it. */
  suppressNativePopups?: boolean;
}

/** The Hub page that a guest belongs to. Only tabs have a `tabKey`. */
export type GuestHost = Partial<GuestHostContext> &
  Pick<GuestHostContext, 'hostSender' | 'visible'>;

/**
 * Finds the Hub page that can show a guest's questions to its user. A Hub page subscribes to them, until it
 * unsubscribes, closes or loads another document.
 */
export class GuestHosts {
  /** Finds the tab that a guest is. Other guests belong to the page that embeds them. */
  resolve: (guestId: number) => GuestHostContext | null = () => null;
  /** Subscribed Hub pages, each with what stops watching for the end of its document. */
  readonly #subscribed = new Map<WebContents, () => void>();
  readonly #onLeft: (page: WebContents, isStillThere: boolean) => void;

  constructor(onLeft: (page: WebContents, isStillThere: boolean) => void) {
    this.#onLeft = onLeft;
  }

  setSubscribed(page: WebContents, subscribed: boolean): void {
    if (!subscribed) return this.#drop(page, true);
    if (page.isDestroyed() || this.#subscribed.has(page)) return;
    const unwatch = onDocumentGone(page, () => this.#drop(page, false));
    this.#subscribed.set(page, unwatch);
  }

  of(guest: WebContents): GuestHost | undefined {
    const tab = this.resolve(guest.id);
    if (tab) return tab;
    const embedder = guest.getType() === 'webview' ? guest.hostWebContents : undefined;
    return embedder ? { hostSender: embedder, visible: true } : undefined;
  }

  canAsk({ hostSender }: GuestHost): boolean {
    return !hostSender.isDestroyed() && this.#subscribed.has(hostSender);
  }

  #drop(page: WebContents, isStillThere: boolean): void {
    this.#subscribed.get(page)?.();
    this.#subscribed.delete(page);
    this.#onLeft(page, isStillThere);
  }
}
