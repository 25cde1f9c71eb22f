import { SIGN_IN_CALLBACK_TTL_MS } from '../signIn/callbackPort.ts';
import { SIGN_IN_RETURN_MS } from '../signIn/signInReturn.ts';

const MAX_PENDING_SIGN_IN_RETURNS = 8;

interface SignInReturn {
  hostId: string;
  /** By the monotonic clock. */
  at: number;
}

/** Sign-ins of hosts that have ended in the system browser, whose last page leads back here. */
export class SignInReturns {
  #pending: SignInReturn[] = [];

  add(hostId: string): void {
    this.#pending.push({ hostId, at: performance.now() });
    if (this.#pending.length > MAX_PENDING_SIGN_IN_RETURNS) this.#pending.shift();
  }

  /**
   * Takes the sign-in that a link back belongs to. Without a host nothing is to come up any more: the
   * browser has asked first, and the user has let it wait.
   */
  take(): { hostId?: string } | undefined {
    const now = performance.now();
    this.#pending = this.#pending.filter(({ at }) => now - at <= SIGN_IN_CALLBACK_TTL_MS);
    const last = this.#pending.pop();
    if (!last) return undefined;
    return now - last.at > SIGN_IN_RETURN_MS ? {} : { hostId: last.hostId };
  }

  clear(): void {
    this.#pending = [];
  }
}
