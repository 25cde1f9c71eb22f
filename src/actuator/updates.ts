import { type Any, anyPack } from '@bufbuild/protobuf/wkt';
import { Code, ConnectError } from '@connectrpc/connect';
import type { ActuatorUpdate, HelloResult } from './contract.ts';
import { checkHelloBytes, clampConversationIds } from './limits.ts';
import { type Link, service } from './link.ts';
import { CONTROL_RPC_TIMEOUT_MS } from './statusReports.ts';
import { after } from './timers.ts';

/** New values on their way to the language server, and the calls of `update` that wait for them. */
interface Update {
  hello?: Any;
  conversationIds?: readonly string[];
  waiters: { resolve: () => void; reject: (error: unknown) => void }[];
}

/**
 * What an actuator advertises while it runs. Changes are gathered into one call; without a stream
 * they go out with the next Subscribe.
 */
export class Updates {
  readonly #link: Link;
  /** The newest value of each kind. An older one that couldn't be sent is dropped. */
  readonly #latest: Omit<Update, 'waiters'> = {};
  #pending: Update | undefined;
  #inFlight: Update | undefined;
  /** The update that is part of the current Subscribe, until that is acknowledged. */
  #carried: Update | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(link: Link) {
    this.#link = link;
  }

  async update({ hello, conversationIds }: ActuatorUpdate): Promise<void> {
    const { label, handler, limits, unsubscribed } = this.#link;
    if (unsubscribed) throw new Error(`${label} is unsubscribed`);
    const packed = hello && anyPack(handler.schemas.hello, hello);
    if (packed) checkHelloBytes(packed.value.length, limits);

    this.#pending ??= { waiters: [] };
    const { waiters } = this.#pending;
    if (packed) this.#pending.hello = this.#latest.hello = packed;
    if (conversationIds) {
      this.#pending.conversationIds = this.#latest.conversationIds = [...conversationIds];
    }
    return new Promise((resolve, reject) => {
      waiters.push({ resolve, reject });
      this.schedule();
    });
  }

  /** Sends the pending update once no other has come for a moment. */
  schedule(): void {
    if (!this.#pending || !this.#link.sessionToken || this.#inFlight) return;
    clearTimeout(this.#timer);
    this.#timer = after(this.#link.host.updateDebounceMs, () => void this.#flush());
  }

  /** What a new Subscribe advertises: a pending update goes before the handler's own Hello. */
  carry(own: HelloResult): { hello: Any; conversationIds: string[] } {
    const { handler, limits } = this.#link;
    const hello = this.#pending?.hello ?? anyPack(handler.schemas.hello, own.hello);
    checkHelloBytes(hello.value.length, limits);
    this.#carried = this.#takePending();
    return {
      hello,
      conversationIds: this.#clamp(this.#carried?.conversationIds ?? own.conversationIds),
    };
  }

  acknowledgeCarried(): void {
    for (const { resolve } of this.#carried?.waiters ?? []) resolve();
    this.#carried = undefined;
  }

  /** The stream ended without an ack: the next Subscribe carries the update. */
  putBackCarried(): void {
    const carried = this.#carried;
    this.#carried = undefined;
    if (carried) this.#putBack(carried);
  }

  /** Settles all promises of `update`: resolves them, or rejects them with the error. */
  settleAll(error?: Error): void {
    const pending = this.#takePending();
    const updates = [this.#carried, this.#inFlight, pending];
    this.#carried = undefined;
    // Emptied, so that the call under way doesn't settle them again.
    const waiters = updates.flatMap((update) => update?.waiters.splice(0) ?? []);
    for (const { resolve, reject } of waiters) error ? reject(error) : resolve();
  }

  async #flush(): Promise<void> {
    const update = this.#takePending();
    if (!update) return;
    const { host, handler, label, sessionToken } = this.#link;
    if (!sessionToken) return this.#putBack(update);
    const { actuatorType, actuatorId } = handler;
    const { hello, conversationIds, waiters } = update;
    const replaceConversationIds = conversationIds !== undefined;
    this.#inFlight = update;
    try {
      await service(host).update(
        {
          actuatorType,
          actuatorId,
          sessionToken,
          hello,
          replaceConversationIds,
          conversationIds: this.#clamp(conversationIds ?? []),
        },
        { timeoutMs: CONTROL_RPC_TIMEOUT_MS },
      );
      for (const { resolve } of waiters) resolve();
    } catch (error) {
      const current = this.#link.sessionToken;
      const streamGone = !this.#link.active || !host.running || current !== sessionToken;
      if (streamGone || ConnectError.from(error).code === Code.NotFound) {
        this.#inFlight = undefined;
        if (waiters.length > 0) this.#putBack(update);
        // On the same session the update would only fail again: the next Subscribe carries it instead.
        if (current !== sessionToken) this.schedule();
        return;
      }
      host.logger.warn(`${label} Update failed`, error);
      for (const { reject } of waiters) reject(error);
    }
    this.#inFlight = undefined;
    this.schedule();
  }

  /** An unsent update goes back under any newer one, with the values that are still the latest. */
  #putBack(update: Update): void {
    const { hello, conversationIds, waiters } = update;
    const kept: Update = { waiters };
    if (hello === this.#latest.hello) kept.hello = hello;
    if (conversationIds === this.#latest.conversationIds) kept.conversationIds = conversationIds;
    const superseded = (hello || conversationIds) && !kept.hello && !kept.conversationIds;
    if (this.#pending) {
      this.#pending.hello ??= kept.hello;
      this.#pending.conversationIds ??= kept.conversationIds;
      this.#pending.waiters.unshift(...waiters);
    } else if (!superseded) {
      this.#pending = kept;
    } else if (this.#carried) {
      this.#carried.waiters.unshift(...waiters);
    } else {
      for (const { resolve } of waiters) resolve();
    }
  }

  #takePending(): Update | undefined {
    const pending = this.#pending;
    this.#pending = undefined;
    clearTimeout(this.#timer);
    return pending;
  }

  #clamp(ids: readonly string[]): string[] {
    const { label, host, limits } = this.#link;
    const { kept, dropped } = clampConversationIds(ids, limits);
    if (dropped > 0) {
      host.logger.warn(`${label} dropped ${dropped} conversation id(s) over the limits`);
    }
    return kept;
  }
}
