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

/** The language server's own sign-in gives up after this time. */
export const SIGN_IN_CALLBACK_TTL_MS = 5 * 60_000;
const SIGN_IN_RELAY_TIMEOUT_MS = 15_000;

/**
 * Who handles the sign-ins on a port of this computer. Two connections may reach the same server,
 * and both see what it wants opened.
 */
const owners = new Map<number, CallbackPort>();

export interface CallbackPortOptions
  extends Pick<SignInCallbackOptions, 'successUrl' | 'onSignedIn'> {
  /** The host's name. */
  label: string;
  log: (line: string) => void;
  /** Reaches the host's own loopback. */
  fetch: Transport['fetch'];
  /** Aborted when the connection ends. */
  closing: AbortSignal;
  ttlMs?: number;
}

/** The one port on which a connection waits for the callback of its latest sign-in. */
export class CallbackPort {
  readonly #options: CallbackPortOptions;
  #current?: SignInCallbackHandle;
  /** Changes come one after the other, whatever became of the last. */
  #changes: Promise<unknown> = Promise.resolve();

  constructor(options: CallbackPortOptions) {
    this.#options = options;
  }

  /** Settles with the last change that has begun. */
  get settled(): Promise<unknown> {
    return this.#changes;
  }

  isOwnedByOther(port: number): boolean {
    const owner = owners.get(port);
    return owner !== undefined && owner !== this;
  }

  /**
   * Waits for a sign-in's callback and gives the state that the browser has to bring. The port is
   * ours from the call on: nobody can come between a check of its owner and this.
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

  /** Stops listening. Another connection may listen there next, but only once this one has stopped. */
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

/** Asks once. A good callback is answered with a redirect, which is for the browser only. */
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
