import type { WebContents } from 'electron';
import { atMostPerSecond } from '../../util/rateLimits.ts';
import { GuestParts } from '../guestParts.ts';
import { CDP_NETWORK_ENABLE_PARAMS, ensureGuestDebuggerAttached } from '../sharedDebugger.ts';
import { fetchBodyPreview } from './bodyPreview.ts';
import { GuestNetworkLog } from './guestNetworkLog.ts';
import { cloneEntry, type GuestNetworkEntry } from './networkEntry.ts';

const WEBVIEW_NETWORK_REQUEST_CHANNEL = 'webview:network-request-updated';

/** Finished requests a second that are reported to the Hub page. The log itself has the latest ones in any case. */
const MAX_REPORTED_REQUESTS_PER_SECOND = 500;

/** Keeps a short log of each guest's requests, without secrets. The requests themselves aren't changed. */
export class GuestNetworkController {
  readonly #guests = new GuestParts((guest) => new GuestNetwork(guest, () => ++this.#lastSeq));
  #lastSeq = 0;

  /** Begins the guest's log, and reports its requests to `sender`. Later calls only change who gets the reports. */
  trackGuest(guest: WebContents, { sender }: { sender: WebContents }): void {
    if (!guest.isDestroyed()) this.#guests.of(guest).sender = sender;
  }

  /** Copies of the guest's log entries, in the order in which the requests began. */
  getRequests(guestId: number): GuestNetworkEntry[] {
    return this.#guests.find(guestId)?.log.entries.map(cloneEntry) ?? [];
  }

  /** Empties the guest's log. False if it has none. */
  clearRequests(guestId: number): boolean {
    const log = this.#guests.find(guestId)?.log;
    log?.clear();
    return log !== undefined;
  }
}

export const guestNetworkController = new GuestNetworkController();

/** A guest whose requests are logged. */
class GuestNetwork {
  /** The Hub page that is sent each request that has ended. */
  sender: WebContents | undefined;
  readonly log: GuestNetworkLog;
  readonly #guest: WebContents;
  readonly #mayTell = atMostPerSecond(MAX_REPORTED_REQUESTS_PER_SECOND);
  #isEnabled = false;

  constructor(guest: WebContents, nextSeq: () => number) {
    const { id, debugger: connection } = guest;
    this.#guest = guest;
    this.log = new GuestNetworkLog({
      nextSeq,
      getDocumentUrl: () => guest.getURL(),
      readBody: async (requestId) =>
        guest.isDestroyed() ? undefined : fetchBodyPreview(connection, requestId),
      onEnded: (entry) => this.#push({ webContentsId: id, entry: cloneEntry(entry) }),
    });
    // For a page without an address, the first navigation enables the log.
    if (guest.getURL().trim()) this.#enable();
    connection.on('message', (_event, method, params, sessionId) => {
      // Frames of other sites have sessions of their own, which only other modules use.
      if (!sessionId) this.log.handleCdpMessage(method, params);
    });
    connection.on('detach', () => {
      this.#isEnabled = false;
      this.log.forgetInFlight();
    });
    guest.on('did-start-navigation', () => this.#enable());
    guest.on('did-navigate', () => this.#enable());
  }

  /** Enables network events, also after a failure or a detach: each navigation calls this again. */
  #enable(): void {
    const guest = this.#guest;
    if (this.#isEnabled || guest.isDestroyed()) return;
    if (!ensureGuestDebuggerAttached(guest.debugger)) return;
    this.#isEnabled = true;
    guest.debugger.sendCommand('Network.enable', CDP_NETWORK_ENABLE_PARAMS).catch(() => {
      this.#isEnabled = false;
    });
  }

  #push(news: { webContentsId: number; entry: GuestNetworkEntry }): void {
    if (!this.sender || this.sender.isDestroyed() || !this.#mayTell()) return;
    try {
      this.sender.send(WEBVIEW_NETWORK_REQUEST_CHANNEL, news);
    } catch {
      // The page is going away.
    }
  }
}
