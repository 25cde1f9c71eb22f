import type { RemoteError } from '../../errors/remoteError.ts';

/** Automatic reconnects before the user has to press "Reconnect". */
const MAX_RECONNECT_ATTEMPTS = 30;
/** Delay before the first reconnect. Each further one doubles it. */
const FIRST_RECONNECT_DELAY_MS = 1000;
const MAX_RECONNECT_DELAY_MS = 30_000;
/** Length of a session after which the reconnects are counted anew. */
const STABLE_SESSION_MS = 60_000;
/** Reconnects that may reach another machine of a pool than the one that runs the server. */
const POOL_RECONNECT_ATTEMPTS = 5;
/** Reconnects that may find a server that doesn't answer. After them it is up to the user to restart it. */
const DEAF_SERVER_ATTEMPTS = 2;

/**
 * Decides whether and when a host is reconnected automatically. A successful reconnect alone doesn't reset the count:
 * a host that drops each connection at once would be reconnected for ever.
 */
export class ReconnectBudget {
  #attempts = 0;
  /** Reconnects in a row that ended on another machine of a pool. */
  #poolMisses = 0;
  /** Reconnects in a row that found a server which didn't answer. */
  #deafServers = 0;

  /** Whether to reconnect after a lost connection that lasted `sessionMs`. */
  afterDrop({ retryable }: RemoteError, sessionMs: number): boolean {
    if (sessionMs >= STABLE_SESSION_MS) this.renew();
    return retryable && this.#attempts < MAX_RECONNECT_ATTEMPTS;
  }

  /** Whether to try again after a failed reconnect. */
  afterFailure({ code, retryable, deafServer }: RemoteError): boolean {
    const isPoolMiss = code === 'SHARED_HOME_UNSUPPORTED';
    if (isPoolMiss && ++this.#poolMisses >= POOL_RECONNECT_ATTEMPTS) return false;
    this.#deafServers = deafServer ? this.#deafServers + 1 : 0;
    if (this.#deafServers >= DEAF_SERVER_ATTEMPTS) return false;
    return retryable && this.#attempts < MAX_RECONNECT_ATTEMPTS;
  }

  connected(): void {
    this.#poolMisses = 0;
    this.#deafServers = 0;
  }

  renew(): void {
    this.#attempts = 0;
  }

  /** Counts a reconnect, and returns the delay before it. Random, so that not all clients of a host return at once. */
  nextDelay(random = Math.random): number {
    const delay = Math.min(FIRST_RECONNECT_DELAY_MS * 2 ** this.#attempts, MAX_RECONNECT_DELAY_MS);
    this.#attempts += 1;
    return delay * (0.75 + random() / 2);
  }
}
