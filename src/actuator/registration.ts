import { create } from '@bufbuild/protobuf';
import type {
  ActuatorHandler,
  ActuatorUpdate,
  HelloResult,
  Registration,
  RegistrationState,
  StatusReportInit,
  SubscribeFailure,
} from './contract.ts';
import { ActuatorLimitError } from './limits.ts';
import { type ClientHost, callHandler, type Link, service } from './link.ts';
import {
  type ActuatorStatusReport,
  type ServerMessage,
  type SubscribeAck,
  type SubscribeRequest,
  SubscribeRequestSchema,
} from './proto/gen/actuator_pb.js';
import { Backoff, decideReconnect, type ReconnectDecision } from './reconnect.ts';
import { Requests } from './requests.ts';
import { StatusReports } from './statusReports.ts';
import { after, sleep } from './timers.ts';
import { Updates } from './updates.ts';

/** The envelope version of every Subscribe. */
const ACTUATOR_PROTOCOL_VERSION = 1;
/** How long a shutdown waits for a pending ack, to say goodbye on the session that it opens. */
const SHUTDOWN_ACK_WAIT_MS = 2000;

/** How long a failure that repeats stays out of the log. */
const SAME_FAILURE_MS = 3_600_000;
const MAX_LOGGED_REASON_CHARS = 256;

type StreamEnd = ReconnectDecision & { acked: boolean };

/** One actuator type on its client. Holds one Subscribe stream at a time and keeps it alive. */
export class ActuatorRegistration implements Registration {
  state: RegistrationState = 'stopped';
  activePauses: readonly ActuatorStatusReport[] = [];

  readonly #link: Link;
  /** All registrations of the client, by label. */
  readonly #peers: Map<string, ActuatorRegistration>;
  readonly #requests: Requests;
  readonly #updates: Updates;
  readonly #statuses: StatusReports;
  readonly #backoff: Backoff;

  #looping = false;
  /** Ends the current attempt: the handler's hello, then the stream. */
  #attempt: AbortController | undefined;
  /** The server has acknowledged the current stream, perhaps without a session token. */
  #isAcked = false;
  /** Aborted once the open Subscribe has its ack, or can't get one any more. */
  #awaitedAck: AbortController | undefined;
  /** Ends the wait before the next attempt. */
  #wait: AbortController | undefined;
  /** `resubscribe` asked for a new stream. */
  #forceReconnect = false;
  /** A shutdown began since the current stream started. */
  #shuttingDown = false;
  #shutdown: Promise<void> | undefined;
  /** Counts starts and shutdowns, so that a shutdown notices a later start. */
  #generation = 0;
  #saidUnimplemented = false;
  #loggedFailure = { reason: '', atMs: 0 };

  constructor(
    host: ClientHost,
    handler: ActuatorHandler,
    peers: Map<string, ActuatorRegistration>,
  ) {
    this.#link = {
      host,
      handler,
      label: `${handler.actuatorType}/${handler.actuatorId}`,
      active: false,
      unsubscribed: false,
      sessionToken: '',
      limits: undefined,
      clockSkewMs: 0,
    };
    this.#peers = peers;
    this.#requests = new Requests(this.#link);
    this.#updates = new Updates(this.#link);
    this.#statuses = new StatusReports(this.#link);
    this.#backoff = new Backoff(host.backoff, host.random);
  }

  get actuatorType(): string {
    return this.#link.handler.actuatorType;
  }

  get actuatorId(): string {
    return this.#link.handler.actuatorId;
  }

  update(next: ActuatorUpdate): Promise<void> {
    return this.#updates.update(next);
  }

  reportStatus(init: StatusReportInit): Promise<boolean> {
    return this.#statuses.report(init);
  }

  resubscribe(): void {
    const { host, label, active, unsubscribed } = this.#link;
    if (unsubscribed) {
      if (!this.join()) {
        host.logger.warn(`${label} was registered again; not reviving this registration`);
        return;
      }
      this.#link.unsubscribed = false;
    }
    if (!host.running) return;
    this.#backoff.reset();
    if (!active) return this.start();
    this.#forceReconnect = true;
    this.#attempt?.abort(cancellation('resubscribe'));
    this.#wait?.abort();
  }

  /** Subscribes afresh on a language server that may have other limits. */
  followServer(): void {
    this.#link.limits = undefined;
    this.resubscribe();
  }

  async unsubscribe(): Promise<void> {
    if (this.#link.unsubscribed) return this.#shutdown;
    this.#link.unsubscribed = true;
    this.#peers.delete(this.#link.label);
    this.#requests.dropUndelivered();
    await this.shutdown();
  }

  /** Adds itself to the client. False if the same actuator is already registered there. */
  join(): boolean {
    const { label } = this.#link;
    if (this.#peers.has(label)) return false;
    this.#peers.set(label, this);
    return true;
  }

  start(): void {
    if (this.#link.unsubscribed || !this.#link.host.running) return;
    if (!this.#link.active) {
      this.#link.active = true;
      this.#generation++;
      this.#shutdown = undefined;
      // The server may have been replaced meanwhile.
      this.#link.limits = undefined;
      // Attempts and waits that are still under way belong to the former run.
      this.#attempt?.abort();
      this.#awaitedAck?.abort();
      this.#wait?.abort();
    }
    void this.#run();
  }

  shutdown(): Promise<void> {
    if (this.#shutdown) return this.#shutdown;
    this.#link.active = false;
    this.#shuttingDown = true;
    const shutdown = this.#leave(++this.#generation).finally(() => {
      if (this.#shutdown === shutdown) this.#shutdown = undefined;
    });
    this.#shutdown = shutdown;
    return shutdown;
  }

  abandonRequests(reason: string): void {
    this.#requests.abandonAll(reason);
    this.#requests.dropUndelivered();
  }

  async #leave(generation: number): Promise<void> {
    const link = this.#link;
    if (!link.sessionToken && this.#awaitedAck) {
      await sleep(SHUTDOWN_ACK_WAIT_MS, this.#awaitedAck.signal);
    }
    if (generation !== this.#generation) return;
    if (link.sessionToken) await this.#statuses.sayGoodbye(link.sessionToken);
    if (generation !== this.#generation) return;
    this.#attempt?.abort();
    this.#wait?.abort();
    this.state = 'stopped';
    this.#updates.settleAll();
  }

  async #run(): Promise<void> {
    if (this.#looping) return;
    this.#looping = true;
    const { host, label } = this.#link;
    while (this.#link.active && host.running) {
      const end = await this.#runStream();
      if (!end) continue;
      if (end.action === 'stop') this.#requests.abandonAll(end.reason);
      if (this.#forceReconnect) {
        this.#backoff.reset();
      } else if (end.action === 'retry') {
        await this.#waitToRetry(end);
      } else {
        host.logger.warn(`${label} stream ended with ${end.reason}; not reconnecting`);
        this.#link.active = false;
        this.#updates.settleAll(this.#notSubscribed(end.reason));
      }
    }
    this.#looping = false;
    if (!this.#link.active) this.state = 'stopped';
  }

  /** Runs one stream to its end. Returns nothing when the next one may follow at once. */
  async #runStream(): Promise<StreamEnd | undefined> {
    const link = this.#link;
    const { host, handler, label } = link;
    const { heartbeatTimeoutMs } = host;
    const attempt = new AbortController();
    this.#attempt = attempt;
    this.#forceReconnect = false;
    this.#shuttingDown = false;
    this.state = 'connecting';
    let overdue = `handler hello() did not settle within ${heartbeatTimeoutMs} ms`;
    const watchdog = after(heartbeatTimeoutMs, () => attempt.abort(cancellation(overdue)));
    let failure: Error | undefined;
    try {
      const hello = await this.#hello(attempt.signal);
      attempt.signal.throwIfAborted();
      const request = this.#subscribeRequest(hello);
      overdue = `no message for ${heartbeatTimeoutMs} ms`;
      watchdog.refresh();
      this.#awaitedAck = new AbortController();
      for await (const item of service(host).subscribe(request, { signal: attempt.signal })) {
        // The transport still hands out messages that came before the abort.
        attempt.signal.throwIfAborted();
        watchdog.refresh();
        this.#receive(item);
      }
    } catch (error) {
      failure = error instanceof Error ? error : new Error(String(error));
    }
    if (attempt.signal.aborted) failure = attempt.signal.reason as Error;
    clearTimeout(watchdog);
    this.#attempt = undefined;
    this.#updates.putBackCarried();
    this.#ackSettled();
    const acked = this.#isAcked;
    this.#isAcked = false;
    link.sessionToken = '';
    if (!link.active || this.#shuttingDown) return undefined;

    const reason = failure?.message ?? 'stream closed by server';
    if (acked) callHandler(link, 'onStreamLost', () => handler.onStreamLost?.(reason));
    if (!link.active || this.#forceReconnect) return undefined;

    host.service = undefined;
    if (failure instanceof ActuatorLimitError && this.#isNew(reason)) {
      host.logger.error(`${label} cannot subscribe: ${reason}`);
    }
    return { ...decideReconnect(failure, { ...host, backoff: this.#backoff }), acked };
  }

  /** The handler's Hello, unless the attempt is given up first. */
  #hello(signal: AbortSignal): Promise<HelloResult> {
    return new Promise((resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason), { once: true });
      Promise.try(() => this.#link.handler.hello()).then(resolve, reject);
    });
  }

  #receive({ message }: ServerMessage): void {
    const { host, label } = this.#link;
    switch (message.case) {
      case 'ack':
        return this.#onAck(message.value);
      case 'notice':
        return this.#requests.notice(message.value);
      case 'request':
        if (this.#isAcked) return this.#requests.dispatch(message.value);
        host.logger.warn(`${label} request before SubscribeAck ignored`);
        return;
      case 'heartbeat':
      case undefined:
        return;
    }
  }

  #ackSettled(): void {
    this.#awaitedAck?.abort();
    this.#awaitedAck = undefined;
  }

  #subscribeRequest(own: HelloResult): SubscribeRequest {
    const { handler, host } = this.#link;
    const { actuatorType, actuatorId, actuatorTypeVersion } = handler;
    const { clientName, clientVersion, clientInstanceId } = host;
    return create(SubscribeRequestSchema, {
      protocolVersion: ACTUATOR_PROTOCOL_VERSION,
      actuatorType,
      actuatorId,
      actuatorTypeVersion,
      ...this.#updates.carry(own),
      initialStatus: this.#statuses.initialStatus(own.initialStatus),
      clientName,
      clientVersion,
      clientInstanceId,
      initialPauses: this.#statuses.fences(),
    });
  }

  #onAck(ack: SubscribeAck): void {
    const link = this.#link;
    const { host, handler, label } = link;
    const serverTimeMs = Number(ack.serverTimeUnixMs);
    this.#isAcked = true;
    link.sessionToken = ack.sessionToken;
    link.clockSkewMs = serverTimeMs > 0 ? serverTimeMs - Date.now() : 0;
    link.limits = ack.limits ?? link.limits;
    this.activePauses = ack.activePauses;
    this.state = 'subscribed';
    this.#backoff.reset();
    if (!ack.actuatorTypeCompatible) {
      const { actuatorTypeVersionMin: min, actuatorTypeVersionMax: max } = ack;
      host.logger.warn(
        `${label} actuator_type_version ${handler.actuatorTypeVersion} is outside the LS range ${min}..${max}`,
      );
    }
    this.#updates.acknowledgeCarried();
    this.#ackSettled();
    const replaying = this.#statuses.replayable();
    callHandler(link, 'onSubscribed', () => handler.onSubscribed?.(ack, replaying));
    void this.#statuses.replay(replaying);
    this.#updates.schedule();
  }

  async #waitToRetry(retry: SubscribeFailure & { delayMs: number }): Promise<void> {
    const { host, handler, label } = this.#link;
    const { state, delayMs, reason, acked } = retry;
    this.state = state;
    if (state === 'backoff') {
      if (this.#isNew(reason)) {
        const text = reason.slice(0, MAX_LOGGED_REASON_CHARS);
        host.logger.info(`${label} stream lost (${text}); reconnecting in ${delayMs} ms`);
      }
    } else {
      this.#updates.settleAll(this.#notSubscribed(reason));
      if (!this.#saidUnimplemented) {
        const text = `the language server has no ActuatorService; retrying every ${delayMs} ms`;
        host.logger.warn(`${label} ${text}`);
      }
      this.#saidUnimplemented = true;
    }
    // Set before the handler is called, as the handler may end the wait at once by `resubscribe`.
    this.#wait = new AbortController();
    const { signal } = this.#wait;
    callHandler(this.#link, 'onSubscribeFailed', () =>
      handler.onSubscribeFailed?.({ reason, state, acked }),
    );
    await sleep(delayMs, signal);
    this.#wait = undefined;
  }

  /** False if the same failure was logged recently: repeated every few seconds it would fill the log. */
  #isNew(reason: string): boolean {
    const now = performance.now();
    const { reason: last, atMs } = this.#loggedFailure;
    if (reason === last && now - atMs < SAME_FAILURE_MS) return false;
    this.#loggedFailure = { reason, atMs: now };
    return true;
  }

  #notSubscribed(reason: string): Error {
    return new Error(`${this.#link.label} is not subscribed: ${reason}`);
  }
}

/** The transport tells a cancelled stream from a failed one by this error's name. */
function cancellation(reason: string): Error {
  return Object.assign(new Error(reason), { name: 'AbortError' });
}
