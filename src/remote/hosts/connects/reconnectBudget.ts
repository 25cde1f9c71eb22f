import type { RemoteError } from '../../errors/remoteError.ts';

const MAX_RECONNECT_ATTEMPTS = 30;
const FIRST_RECONNECT_DELAY_MS = 1000;
const MAX_RECONNECT_DELAY_MS = 30_000;
/** A session that was up this long gives its drop a new budget. */
const STABLE_SESSION_MS = 60_000;
/** How often a reconnect may end on another machine of a pool than the one that runs the server. */
const POOL_RECONNECT_ATTEMPTS = 5;
/** How often a reconnect may find a server that doesn't answer. Only the user may restart it. */
const DEAF_SERVER_ATTEMPTS = 2;

/**
 * How often a host is still tried again by itself, and when. Coming up alone earns no new tries: a host
 * whose sessions keep ending at once would be tried for ever.
 */
export class ReconnectBudget {
  #attempts = 0;
  /** Reconnects in a row that ended on another machine of a pool. */
  #poolMisses = 0;
  /** Reconnects in a row that found a server which didn't answer. */
  #deafServers = 0;

  /** A session has ended that was up for so long. Tells whether to try again. */
  afterDrop({ retryable }: RemoteError, sessionMs: number): boolean {
    if (sessionMs >= STABLE_SESSION_MS) this.renew();
    return retryable && this.#attempts < MAX_RECONNECT_ATTEMPTS;
  }

  /** A reconnect has failed. Tells whether to try again. */
  afterFailure({ code, retryable, deafServer }: RemoteError): boolean {
    const isPoolMiss = code === 'SHARED_HOME_UNSUPPORTED';
    if (isPoolMiss && ++this.#poolMisses >= POOL_RECONNECT_ATTEMPTS) return false;
    if (deafServer && ++this.#deafServers >= DEAF_SERVER_ATTEMPTS) return false;
    return retryable && this.#attempts < MAX_RECONNECT_ATTEMPTS;
  }

  connected(): void {
    this.#poolMisses = 0;
    this.#deafServers = 0;
  }

  renew(): void {
    this.#attempts = 0;
  }

  /** Takes one try. Spread, so that all who lost a host at once don't come back to it at once. */
  nextDelay(random = Math.random): number {
    const delay = Math.min(FIRST_RECONNECT_DELAY_MS * 2 ** this.#attempts, MAX_RECONNECT_DELAY_MS);
    this.#attempts += 1;
    return delay * (0.75 + random() / 2);
  }
}
