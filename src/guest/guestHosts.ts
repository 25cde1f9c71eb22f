import type { WebContents } from 'electron';
import { onDocumentGone } from './documentEnd.ts';
import type { GuestHostContext } from './hostContext.ts';

/** Whom a guest's page can ask. Only tabs have a key. */
export type GuestHost = Partial<GuestHostContext> &
  Pick<GuestHostContext, 'hostSender' | 'visible'>;

/**
 * Knows the Hub page that shows a guest's questions to people. Each such page says that it can, which holds
 * until it says otherwise, goes or shows another document.
 */
export class GuestHosts {
  /** Tells of tabs. Other guests belong to the page that embeds them. */
  resolve: (guestId: number) => GuestHostContext | null = () => null;
  /** With what ends their subscription. */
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
