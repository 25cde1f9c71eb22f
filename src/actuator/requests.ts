/*
 * Runs each incoming request through the handler once and gets its single answer to the server. A
 * dispatched request becomes an entry that the handler receives as its context; answering through
 * that entry leads back into the class below, which encodes the answer and retries the call until
 * it is delivered, refused, stopped or out of time. An id is in the in-flight map while its
 * handler or its delivery runs. A refused or expired answer then moves to a second, short-lived
 * map, from which a redispatch is served without running the handler again.
 */
import { create, type Message, type MessageInitShape } from '@bufbuild/protobuf';
import { anyPack, anyUnpack } from '@bufbuild/protobuf/wkt';
import { Code, ConnectError } from '@connectrpc/connect';
import type { BlobInit, FulfillResult, RequestContext } from './contract.ts';
import {
  clampErrorMessage,
  fulfillLimitViolation,
  fulfillSize,
  RESULT_EXCEEDS_LIMITS,
} from './limits.ts';
import { callHandler, type Link, service } from './link.ts';
import {
  ActuatorErrorCode,
  type ActuatorRequest,
  type FulfillRequest,
  FulfillRequestSchema,
  type Notice,
} from './proto/gen/actuator_pb.js';
import { Backoff, connectErrorReason, isTerminalFulfillError } from './reconnect.ts';
import { after, MAX_TIMER_MS, sleep } from './timers.ts';

/** Time for a request that came without a deadline. */
const MISSING_DEADLINE_MS = 120_000;
/** How long after its deadline a request may still be answered before it is forgotten. */
const UNFULFILLED_RETENTION_MS = 30_000;
/** How long, and how many, answers are kept that the server didn't take. */
const FULFILLED_CACHE_TTL_MS = 30_000;
const FULFILLED_CACHE_MAX = 64;

/**
 * The part that differs between a result and an error. `#build` adds the ids, and `#deliver` adds
 * the session token anew for each attempt.
 */
type Answer = Pick<MessageInitShape<typeof FulfillRequestSchema>, 'outcome' | 'blobs'>;

/**
 * One timer serves two phases: it first aborts the signal at the deadline, then has the entry
 * forgotten after the retention time. With 10 s to the deadline and no answer, the abort comes at
 * 10 s and the expiry at 40 s.
 */
class RequestEntry implements RequestContext {
  readonly requestId: string;
  /** Session token for the answer: that of the latest stream that brought this request. */
  replyToken: string;
  /** The request's deadline by this computer's clock. */
  readonly deadlineMs: number;
  /**
   * True from the moment an answer is given, not from its delivery, which may still be retrying.
   */
  isSettled = false;
  readonly #requests: Requests;
  readonly #abort = new AbortController();
  #timer: NodeJS.Timeout;

  constructor(requests: Requests, requestId: string, replyToken: string, deadlineMs: number) {
    this.#requests = requests;
    this.requestId = requestId;
    this.replyToken = replyToken;
    this.deadlineMs = deadlineMs;
    this.#timer = after(deadlineMs - Date.now(), () => {
      // Armed before the abort, because abort listeners run synchronously and may answer at once:
      // `#settle` must then find this timer to clear it.
      this.#timer = after(UNFULFILLED_RETENTION_MS, () => requests.expire(this));
      this.abandon('request deadline exceeded');
    });
  }

  get signal(): AbortSignal {
    return this.#abort.signal;
  }

  get abandoned(): boolean {
    return this.signal.aborted;
  }

  fulfill(result: Message, blobs: readonly BlobInit[] = []): Promise<FulfillResult> {
    // Throws straight to the caller on a second answer, rather than returning a rejected promise,
    // so nothing of that answer is sent.
    this.#settle();
    return this.#requests.sendResult(this, result, blobs);
  }

  fail(code: ActuatorErrorCode, message: string): Promise<FulfillResult> {
    this.#settle();
    return this.#requests.sendError(this, code, message);
  }

  abandon(reason: string): void {
    // Aborting is only a signal: the handler may still answer afterwards. Once an answer is given
    // there is nothing left to cancel.
    if (!this.isSettled) this.#abort.abort(new Error(reason));
  }

  clearTimer(): void {
    clearTimeout(this.#timer);
  }

  #settle(): void {
    if (this.isSettled) throw new Error(`request ${this.requestId} was already fulfilled`);
    this.isSettled = true;
    this.clearTimer();
  }
}

interface Undelivered {
  request: FulfillRequest;
  /** When the answer is out of date, by the wall clock: timers stand still while the computer sleeps. */
  untilMs: number;
  timer: NodeJS.Timeout;
}

/** Gives each request of a registration exactly one answer. */
export class Requests {
  readonly #link: Link;
  /**
   * Keyed by request id. The same id can be dispatched anew after its entry was dropped, so
   * removals first compare the entry itself.
   */
  readonly #inFlight = new Map<string, RequestEntry>();
  /** Answers that the language server didn't take, oldest first. It may send their requests again. */
  readonly #undelivered = new Map<string, Undelivered>();

  constructor(link: Link) {
    this.#link = link;
  }

  /** Hands a request to the handler, unless the same one runs already or has its answer. */
  dispatch(request: ActuatorRequest): void {
    const { label, handler, host, clockSkewMs, sessionToken } = this.#link;
    const { requestId, rootConversationId, rillowId, redispatchable, attempt } = request;
    const running = this.#inFlight.get(requestId);
    if (running) {
      // `#deliver` reads this token again for each attempt, so even an answer that is already
      // being retried moves to the new stream.
      running.replyToken = sessionToken;
      host.logger.debug(
        `${label} redispatch of running request ${requestId} (attempt ${attempt}); not re-run`,
      );
      return;
    }
    // Zero counts as missing. Otherwise the skew is subtracted to get local time: with a skew of
    // 5000, a deadline of 900000 becomes 895000.
    const deadlineUnixMs = Number(request.deadlineUnixMs);
    const deadlineMs =
      deadlineUnixMs > 0 ? deadlineUnixMs - clockSkewMs : Date.now() + MISSING_DEADLINE_MS;
    const undelivered = this.#undelivered.get(requestId);
    // The wall clock decides here, as the timer may be late after a sleep. An outdated answer is
    // dropped and the request runs again below.
    if (undelivered && Date.now() > undelivered.untilMs) this.#forget(requestId);
    else if (undelivered) {
      void this.#resend(undelivered, deadlineMs);
      return;
    }

    const entry = new RequestEntry(this, requestId, sessionToken, deadlineMs);
    // Registered before the payload is checked, so that a refusal takes the same path as any other
    // answer, including retries and redispatches.
    this.#inFlight.set(requestId, entry);
    const schema = handler.schemas.request;
    const refuse = (text: string) => void entry.fail(ActuatorErrorCode.INVALID_REQUEST, text);
    let payload: Message | undefined;
    try {
      // Bytes that don't parse throw. A missing payload or one of another type gives undefined
      // instead and is refused further down.
      payload = request.payload && anyUnpack(request.payload, schema);
    } catch (error) {
      return refuse(`undecodable ${schema.typeName}: ${errorMessage(error)}`);
    }
    if (!payload) return refuse(`payload is not ${schema.typeName}`);
    const incoming = {
      requestId,
      rootConversationId,
      rillowId,
      deadlineUnixMs,
      redispatchable,
      attempt,
      payload,
    };
    // `Promise.try` turns a synchronous throw of the handler into a rejection too. A handler that
    // returns without answering is no error here: it may answer later, until the entry expires.
    Promise.try(() => handler.onRequest(incoming, entry)).catch((error) => {
      host.logger.error(`${label} handler failed on ${requestId}`, error);
      // If the handler fails after it has answered, that answer stands and the failure is only
      // logged.
      if (!entry.isSettled) void entry.fail(ActuatorErrorCode.INTERNAL, errorMessage(error));
    });
  }

  notice({ notice }: Notice): void {
    const { label, handler, host } = this.#link;
    if (notice.case === 'leaseStatus') {
      callHandler(this.#link, 'onNotice', () => handler.onNotice?.({ leaseStatus: notice.value }));
    }
    if (notice.case !== 'payload') return;
    const schema = handler.schemas.notice;
    if (!schema) return host.logger.debug(`${label} notice payload ignored`);
    try {
      const payload = anyUnpack(notice.value, schema);
      if (payload) {
        callHandler(this.#link, 'onNotice', () => handler.onNotice?.({ payload }));
      } else {
        const { typeUrl } = notice.value;
        host.logger.warn(`${label} notice payload ${typeUrl} is not ${schema.typeName}`);
      }
    } catch (error) {
      host.logger.warn(`${label} undecodable notice payload`, error);
    }
  }

  /** Gives up on all requests that still run. Late answers still go out. */
  abandonAll(reason: string): void {
    const entries = [...this.#inFlight.values()];
    // Emptied before the aborts, whose listeners run at once. `#send` doesn't need the map entry,
    // so late answers and deliveries under way carry on.
    this.#inFlight.clear();
    for (const entry of entries) {
      entry.clearTimer();
      entry.abandon(reason);
    }
  }

  dropUndelivered(): void {
    for (const requestId of this.#undelivered.keys()) this.#forget(requestId);
  }

  expire(entry: RequestEntry): void {
    // The id may belong to a newer entry by now, which must stay.
    if (this.#inFlight.get(entry.requestId) !== entry) return;
    this.#inFlight.delete(entry.requestId);
    const { label, host } = this.#link;
    host.logger.warn(`${label} request ${entry.requestId} was never fulfilled`);
  }

  sendResult(
    entry: RequestEntry,
    result: Message,
    blobs: readonly BlobInit[],
  ): Promise<FulfillResult> {
    const { schemas } = this.#link.handler;
    // Packing happens inside the callback, so that `#build` catches a result that can't be encoded
    // and sends an error in its place.
    return this.#send(entry, () => ({
      outcome: { case: 'payload', value: anyPack(schemas.result, result) },
      blobs: [...blobs],
    }));
  }

  sendError(entry: RequestEntry, code: ActuatorErrorCode, text: string): Promise<FulfillResult> {
    return this.#send(entry, () => this.#error(code, text));
  }

  async #send(entry: RequestEntry, answer: () => Answer): Promise<FulfillResult> {
    const { requestId } = entry;
    // Runs before the first await, so the result is already packed when `fulfill` returns to the
    // handler.
    const { request, limitExceeded } = this.#build(requestId, answer);
    const result = await this.#deliver(request, () => entry.replyToken, entry.deadlineMs);
    // Only now, after all retries: until then a redispatch finds the entry and just renews its
    // token.
    if (this.#inFlight.get(requestId) === entry) this.#inFlight.delete(requestId);
    this.#forget(requestId);
    // Kept for a redispatch. A delivered answer needs no copy, and a stopped one isn't kept
    // either.
    if (result.status === 'rejected' || result.status === 'expired') this.#keep(request);
    // Tells the handler that an error went out in place of its result, even if the status is
    // delivered.
    return limitExceeded ? { ...result, limitExceeded } : result;
  }

  #error(code: ActuatorErrorCode, text: string): Answer {
    const message = clampErrorMessage(text, this.#link.limits);
    return { outcome: { case: 'error', value: { code, message } } };
  }

  /** Encodes the answer once. One that can't be sent is replaced by an error here, before any attempt. */
  #build(
    requestId: string,
    answer: () => Answer,
  ): { request: FulfillRequest; limitExceeded?: true } {
    const { label, handler, host, limits } = this.#link;
    const { actuatorType, actuatorId } = handler;
    const toRequest = (answer: Answer) =>
      create(FulfillRequestSchema, { requestId, actuatorType, actuatorId, ...answer });
    const internal = (text: string) => toRequest(this.#error(ActuatorErrorCode.INTERNAL, text));
    // Covers packing, message creation and the size check alike; a failure in any of them becomes
    // an INTERNAL error for the server.
    try {
      const request = toRequest(answer());
      const violation = fulfillLimitViolation(request, limits, fulfillSize(request));
      if (!violation) return { request };
      host.logger.warn(`${label} ${requestId}: ${violation}; sending ${RESULT_EXCEEDS_LIMITS}`);
      return { request: internal(RESULT_EXCEEDS_LIMITS), limitExceeded: true };
    } catch (error) {
      host.logger.error(`${label} cannot encode result`, error);
      return { request: internal(`cannot encode result: ${errorMessage(error)}`) };
    }
  }

  async #deliver(
    request: FulfillRequest,
    sessionToken: () => string,
    deadlineMs: number,
  ): Promise<FulfillResult> {
    const { label, host } = this.#link;
    const { logger, stopSignal } = host;
    const backoff = new Backoff(host.backoff, host.random);
    const name = `${label} Fulfill ${request.requestId}`;
    for (;;) {
      // Held for the whole attempt, so that the catch block can tell whether a newer stream has
      // come meanwhile.
      const token = sessionToken();
      try {
        // A large answer on a slow link may need all the time there is.
        const timeoutMs = Math.max(host.fulfillRpcTimeoutMs, deadlineMs - Date.now());
        // If the configured timeout is 10000 ms, 60000 ms left give 60000, while a deadline
        // already past still gives 10000. A late answer thus gets at least one real attempt.
        await service(host).fulfill(
          { ...request, sessionToken: token },
          { timeoutMs: Math.min(timeoutMs, MAX_TIMER_MS) },
        );
        return { status: 'delivered' };
      } catch (cause) {
        const error = ConnectError.from(cause);
        if (stopSignal.aborted) return { status: 'stopped' };
        const newest = sessionToken();
        // Tried again at once, without backoff. This comes before the terminal check because the
        // refusal may concern only the old token.
        if (newest && newest !== token) continue;
        if (isTerminalFulfillError(error)) {
          const { code } = error;
          const reason = connectErrorReason(error);
          logger.warn(`${name} rejected (${Code[code]} ${reason}); not retrying`);
          return { status: 'rejected', code, reason };
        }
        const delayMs = backoff.next();
        // Gives up without waiting if the next attempt would start too late: with 3000 ms left and
        // a delay of 4000, the answer expires now.
        if (Date.now() + delayMs > deadlineMs) {
          logger.warn(`${name} not delivered before its deadline`, error);
          return { status: 'expired' };
        }
        logger.debug(`${name} failed (${error.message}); retrying in ${delayMs} ms`);
        await sleep(delayMs, stopSignal);
        // `sleep` also resolves, without an error, when the signal is aborted.
        if (stopSignal.aborted) return { status: 'stopped' };
      }
    }
  }

  async #resend(undelivered: Undelivered, deadlineMs: number): Promise<void> {
    const { label, host } = this.#link;
    const { requestId } = undelivered.request;
    host.logger.debug(
      `${label} redispatch of fulfilled request ${requestId}; re-sending its outcome`,
    );
    let token = '';
    const latestToken = () => {
      // Between streams the link may have no token; the last known one is then used again.
      token = this.#link.sessionToken || token;
      return token;
    };
    const { status } = await this.#deliver(undelivered.request, latestToken, deadlineMs);
    // A newer answer may have been kept under this id meanwhile. After any other outcome the kept
    // answer stays until its own time is up.
    if (status === 'delivered' && this.#undelivered.get(requestId) === undelivered) {
      this.#forget(requestId);
    }
  }

  #keep(request: FulfillRequest): void {
    if (this.#link.unsubscribed) return;
    const { requestId } = request;
    const timer = after(FULFILLED_CACHE_TTL_MS, () => this.#forget(requestId));
    const untilMs = Date.now() + FULFILLED_CACHE_TTL_MS;
    this.#undelivered.set(requestId, { request, untilMs, timer });
    // A Map iterates in insertion order, and `#send` removes an earlier answer for the id first,
    // so the first key is the oldest. Each call adds at most one, so dropping one is enough: the
    // 65th answer pushes out the first.
    const [oldest] = this.#undelivered.keys();
    if (oldest && this.#undelivered.size > FULFILLED_CACHE_MAX) this.#forget(oldest);
  }

  #forget(requestId: string): void {
    // An unknown id is harmless: `clearTimeout` ignores undefined.
    clearTimeout(this.#undelivered.get(requestId)?.timer);
    this.#undelivered.delete(requestId);
  }
}

function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
