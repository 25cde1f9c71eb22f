import { randomBytes } from 'node:crypto';
import { discardBody } from '../connection/answers.ts';
import type { Transport } from '../connection/transport.ts';
import { RemoteError } from '../errors/remoteError.ts';
import {
  type SignInCallbackHandle,
  type SignInCallbackOptions,
  type SignInTarget,
  startSignInCallback,
} from './signInCallback.ts';

/** Timeout for the user's sign-in in the browser, the same as the language server's. */
export const SIGN_IN_CALLBACK_TTL_MS = 5 * 60_000;
const SIGN_IN_RELAY_TIMEOUT_MS = 15_000;

/**
 * The connections that handle sign-ins, by callback port. Two connections may reach the same server, which
 * tells both of them to open its sign-in.
 */
const owners = new Map<number, CallbackPort>();

export interface CallbackPortOptions
  extends Pick<SignInCallbackOptions, 'successUrl' | 'onSignedIn'> {
  /** The host's name. */
  label: string;
  log: (line: string) => void;
  /** Sends a request through ssh to the host's own loopback. */
  fetch: Transport['fetch'];
  /** Aborted when the connection ends. */
  closing: AbortSignal;
  ttlMs?: number;
}

/** Listens for the callback of a connection's latest sign-in, and passes it on to the host. */
export class CallbackPort {
  readonly #options: CallbackPortOptions;
  #current?: SignInCallbackHandle;
  /** The last change of the listener. Changes run one after the other. */
  #changes: Promise<unknown> = Promise.resolve();

  constructor(options: CallbackPortOptions) {
    this.#options = options;
  }

  /** Settles when no listener is being started. */
  get settled(): Promise<unknown> {
    return this.#changes;
  }

  isOwnedByOther(port: number): boolean {
    const owner = owners.get(port);
    return owner !== undefined && owner !== this;
  }

  /**
   * Starts to listen for a sign-in's callback. Resolves with the `state` that the callback must have. The port is
   * claimed synchronously, so that no other connection can claim it after the caller's check.
   */
  async serve(target: SignInTarget): Promise<string> {
    owners.set(target.port, this);
    const change = this.#changes.then(() => this.#replace(target));
    this.#changes = change.catch(() => {});
    try {
      return await change;
    } catch (error) {
      this.#release(target.port);
      throw error;
    }
  }

  /** Stops listening, and then releases the port for other connections, unless it is `keptPort`. */
  async close(keptPort?: number): Promise<void> {
    const callback = this.#current;
    if (!callback) return;
    this.#current = undefined;
    await callback.close();
    if (callback.port !== keptPort) this.#release(callback.port);
  }

  async #replace(target: SignInTarget): Promise<string> {
    const { closing, fetch, label, log, successUrl, onSignedIn } = this.#options;
    const { port } = target;
    if (this.#current && isSameTarget(this.#current, target)) return this.#current.state;
    await this.close(port);
    throwIfClosed(closing);
    log(`Listening for the sign-in callback on port ${port}.`);
    const state = randomBytes(24).toString('base64url');
    const callback = await startSignInCallback({
      ...target,
      state,
      ttlMs: this.#options.ttlMs ?? SIGN_IN_CALLBACK_TTL_MS,
      successUrl,
      onSignedIn,
      hostLabel: label,
      relay: (pathAndQuery) => passOn(fetch, `http://127.0.0.1:${port}${pathAndQuery}`),
      log,
    });
    if (closing.aborted) await callback.close();
    throwIfClosed(closing);
    this.#current = callback;
    owners.set(port, this);
    void callback.ended.then(() => {
      if (this.#current !== callback) return;
      this.#current = undefined;
      this.#release(port);
    });
    log(`Waiting for the sign-in callback on port ${port}.`);
    return state;
  }

  #release(port: number): void {
    if (owners.get(port) === this) owners.delete(port);
  }
}

/** Sends the callback to the host, and resolves with the HTTP status. A redirect isn't followed: it means success. */
async function passOn(fetch: Transport['fetch'], url: string): Promise<number> {
  const response = await fetch(url, { signal: AbortSignal.timeout(SIGN_IN_RELAY_TIMEOUT_MS) });
  discardBody(response);
  return response.status;
}

function throwIfClosed(closing: AbortSignal): void {
  if (closing.aborted) throw new RemoteError('CANCELLED', 'The connection was closed.');
}

const isSameTarget = (one: SignInTarget, other: SignInTarget) =>
  one.port === other.port &&
  one.path === other.path &&
  one.hostState === other.hostState &&
  one.issuer === other.issuer &&
  one.listenHosts.join() === other.listenHosts.join();
