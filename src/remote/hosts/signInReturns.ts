import { SIGN_IN_CALLBACK_TTL_MS } from '../signIn/callbackPort.ts';
import { SIGN_IN_RETURN_MS } from '../signIn/signInReturn.ts';

const MAX_PENDING_SIGN_IN_RETURNS = 8;

interface SignInReturn {
  hostId: string;
  /** When the sign-in ended, by `performance.now()`. */
  at: number;
}

/** Finished sign-ins of hosts. The last page in the system's browser has a link that leads back to the application. */
export class SignInReturns {
  #pending: SignInReturn[] = [];

  add(hostId: string): void {
    this.#pending.push({ hostId, at: performance.now() });
    if (this.#pending.length > MAX_PENDING_SIGN_IN_RETURNS) this.#pending.shift();
  }

  /**
   * Takes the sign-in that a link back belongs to. The result has no `hostId` if the user has followed the link too late:
   * then no window comes to the front.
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
