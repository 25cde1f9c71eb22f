import type { WebContents } from 'electron';
import { CDP_NETWORK_ENABLE_PARAMS, ensureGuestDebuggerAttached } from '../sharedDebugger.ts';
import { fetchBodyPreview } from './bodyPreview.ts';
import { GuestNetworkLog } from './guestNetworkLog.ts';
import { cloneEntry, type GuestNetworkEntry } from './networkEntry.ts';

const WEBVIEW_NETWORK_REQUEST_CHANNEL = 'webview:network-request-updated';

/** A guest whose requests are logged. */
interface GuestNetworkState {
  guest: WebContents;
  /** The page that hears of each request that has ended. */
  sender: WebContents;
  log: GuestNetworkLog;
  networkEnabled: boolean;
}

/** Keeps a short and clean log of what each guest loads. It never touches the requests themselves. */
export class GuestNetworkController {
  readonly #guests = new Map<number, GuestNetworkState>();
  #lastSeq = 0;

  /** Called again for the same guest, it only moves the news to another page. */
  trackGuest(guest: WebContents, { sender }: { sender: WebContents }): void {
    if (guest.isDestroyed()) return;
    const known = this.#guests.get(guest.id);
    if (known) {
      known.sender = sender;
      return;
    }
    const { id, debugger: connection } = guest;
    const log = new GuestNetworkLog({
      nextSeq: () => ++this.#lastSeq,
      getDocumentUrl: () => guest.getURL(),
      readBody: async (requestId) =>
        guest.isDestroyed() ? undefined : fetchBodyPreview(connection, requestId),
      onEnded: (entry) => push(state, id, entry),
    });
    const state: GuestNetworkState = { guest, sender, log, networkEnabled: false };
    this.#guests.set(id, state);
    // A page without an address has nothing to enable yet: its first navigation does it.
    if (guest.getURL().trim()) enableNetwork(state);
    connection.on('message', (_event, method, params, sessionId) => {
      // Frames of other sites have sessions of their own, which others may listen to.
      if (!sessionId) log.handleCdpMessage(method, params);
    });
    connection.on('detach', () => {
      state.networkEnabled = false;
      log.forgetInFlight();
    });
    guest.on('did-start-navigation', () => enableNetwork(state));
    guest.on('did-navigate', () => enableNetwork(state));
    guest.once('destroyed', () => this.#guests.delete(id));
  }

  /** Copies, in the order in which the requests began. */
  getRequests(guestId: number): GuestNetworkEntry[] {
    return this.#guests.get(guestId)?.log.entries.map(cloneEntry) ?? [];
  }

  /** Whether the guest has a log. */
  clearRequests(guestId: number): boolean {
    const log = this.#guests.get(guestId)?.log;
    log?.clear();
    return log !== undefined;
  }
}

export const guestNetworkController = new GuestNetworkController();

/** Each navigation tries again what has failed or ended. */
function enableNetwork(state: GuestNetworkState): void {
  const { guest, networkEnabled } = state;
  if (networkEnabled || guest.isDestroyed()) return;
  if (!ensureGuestDebuggerAttached(guest.debugger)) return;
  state.networkEnabled = true;
  guest.debugger.sendCommand('Network.enable', CDP_NETWORK_ENABLE_PARAMS).catch(() => {
    state.networkEnabled = false;
  });
}

function push(
  { sender }: GuestNetworkState,
  webContentsId: number,
  entry: GuestNetworkEntry,
): void {
  if (sender.isDestroyed()) return;
  try {
    sender.send(WEBVIEW_NETWORK_REQUEST_CHANNEL, { webContentsId, entry: cloneEntry(entry) });
  } catch {
    // The page is going away.
  }
}
