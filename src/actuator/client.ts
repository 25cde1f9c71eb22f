import type { DescMessage } from '@bufbuild/protobuf';
import type {
  ActuatorClientOptions,
  ActuatorHandler,
  ActuatorLogger,
  Registration,
} from './contract.ts';
import { validateActuatorId, validateActuatorType, validateClientField } from './limits.ts';
import type { ClientHost } from './link.ts';
import {
  DEFAULT_BACKOFF,
  DEFAULT_TYPE_UNAVAILABLE_RETRY_MS,
  DEFAULT_UNIMPLEMENTED_RETRY_MS,
} from './reconnect.ts';
import { ActuatorRegistration } from './registration.ts';

export const consoleLogger = (tag: string): ActuatorLogger => ({
  debug: (message, ...more) => console.debug(`[${tag}] ${message}`, ...more),
  info: (message, ...more) => console.info(`[${tag}] ${message}`, ...more),
  warn: (message, ...more) => console.warn(`[${tag}] ${message}`, ...more),
  error: (message, ...more) => console.error(`[${tag}] ${message}`, ...more),
});

const DEFAULTS = {
  logger: consoleLogger('ActuatorClient'),
  backoff: DEFAULT_BACKOFF,
  unimplementedRetryMs: DEFAULT_UNIMPLEMENTED_RETRY_MS,
  typeUnavailableRetryMs: DEFAULT_TYPE_UNAVAILABLE_RETRY_MS,
  heartbeatTimeoutMs: 45_000,
  updateDebounceMs: 250,
  fulfillRpcTimeoutMs: 30_000,
  random: Math.random,
};

/**
 * Serves actuators to the language server: one stream for each registered type, requests in,
 * results out. It connects to nothing before `start`.
 */
export class ActuatorClient {
  readonly #host: ClientHost;
  readonly #registrations = new Map<string, ActuatorRegistration>();
  readonly #newInstanceId: () => string;
  #stop = new AbortController();
  /** Resolves when the latest `stop` is done. */
  #stopped: Promise<void> | undefined;

  constructor(options: ActuatorClientOptions) {
    const { clientName, clientVersion, clientInstanceId: fixedId } = options;
    this.#newInstanceId = () => fixedId ?? crypto.randomUUID();
    const clientInstanceId = this.#newInstanceId();
    for (const field of Object.entries({ clientName, clientVersion, clientInstanceId })) {
      validateClientField(...field);
    }
    this.#host = {
      ...DEFAULTS,
      ...options,
      clientInstanceId,
      running: false,
      stopSignal: this.#stop.signal,
      service: undefined,
    };
  }

  register<H extends DescMessage, Q extends DescMessage, R extends DescMessage>(
    handler: ActuatorHandler<H, Q, R>,
  ): Registration<H> {
    const { actuatorType, actuatorId } = handler;
    validateActuatorType(actuatorType);
    validateActuatorId(actuatorId);
    const registration = new ActuatorRegistration(this.#host, handler, this.#registrations);
    if (!registration.join()) {
      throw new Error(
        `actuator type "${actuatorType}" actuator "${actuatorId}" is already registered`,
      );
    }
    registration.start();
    return registration;
  }

  start(): void {
    if (this.#host.running) return;
    if (this.#stopped) {
      this.#endRun();
      this.#stop = new AbortController();
      this.#host.stopSignal = this.#stop.signal;
      // So that the server doesn't send this run the requests that the former one may still be doing.
      this.#host.clientInstanceId = this.#newInstanceId();
    }
    this.#host.running = true;
    for (const registration of this.#registrations.values()) registration.start();
  }

  /** Tells the server that all actuators go away, then gives up on requests and undelivered answers. */
  async stop(): Promise<void> {
    if (this.#host.running) {
      this.#host.running = false;
      this.#stopped = this.#shutDown();
    }
    await this.#stopped;
  }

  onPortChanged(): void {
    this.#host.service = undefined;
    for (const registration of this.#registrations.values()) registration.followServer();
  }

  async #shutDown(): Promise<void> {
    const { signal } = this.#stop;
    const registrations = [...this.#registrations.values()];
    await Promise.all(registrations.map((registration) => registration.shutdown()));
    // `start` may have been called meanwhile: it ended this run, and the requests belong to the next.
    if (!signal.aborted) this.#endRun();
  }

  #endRun(): void {
    for (const registration of this.#registrations.values()) {
      registration.abandonRequests('actuator client stopped');
    }
    this.#stop.abort();
    this.#host.service = undefined;
  }
}
