import { BinaryReader, WireType } from '@bufbuild/protobuf/wire';
import { Code, ConnectError } from '@connectrpc/connect';

/** The reasons that the language server puts into the ErrorInfo detail of a failed call. */
const ActuatorErrorReason = {
  BINARY_REQUIRED: 'ACTUATOR_BINARY_REQUIRED',
  TYPE_UNAVAILABLE: 'ACTUATOR_TYPE_UNAVAILABLE',
  PROTOCOL_MISMATCH: 'ACTUATOR_PROTOCOL_MISMATCH',
  LIMIT_EXCEEDED: 'ACTUATOR_LIMIT_EXCEEDED',
  PAYLOAD_TYPE: 'ACTUATOR_PAYLOAD_TYPE',
  SESSION_MISMATCH: 'ACTUATOR_SESSION_MISMATCH',
  NO_PENDING: 'ACTUATOR_NO_PENDING',
  NOT_CONNECTED: 'ACTUATOR_NOT_CONNECTED',
  INVALID_RESULT: 'ACTUATOR_INVALID_RESULT',
  REPLACED: 'ACTUATOR_REPLACED',
} as const;

export interface BackoffOptions {
  initialMs: number;
  /** Upper limit of every delay, jitter included. */
  maxMs: number;
  /** Relative spread around the delay. */
  jitter: number;
}

export const DEFAULT_BACKOFF: BackoffOptions = { initialMs: 1000, maxMs: 10_000, jitter: 0.2 };
/** Delay before the next attempt if the server has no actuator service. */
export const DEFAULT_UNIMPLEMENTED_RETRY_MS = 30_000;
/** Delay before the next attempt if the server refused the actuator type or the protocol version. */
export const DEFAULT_TYPE_UNAVAILABLE_RETRY_MS = 30_000;

/** The delay after a failed attempt. The first attempt is number 0. */
export function backoffDelayMs(
  attempt: number,
  { initialMs, maxMs, jitter }: BackoffOptions,
  random: () => number = Math.random,
): number {
  const exponent = Math.min(Math.max(attempt, 0), 30);
  const base = Math.min(maxMs, initialMs * 2 ** exponent);
  const jittered = base * (1 - jitter + 2 * jitter * random());
  return Math.round(Math.min(Math.max(jittered, 0), maxMs));
}

export class Backoff {
  readonly #options: BackoffOptions;
  readonly #random: () => number;
  #attempt = 0;

  constructor(options: BackoffOptions, random: () => number = Math.random) {
    this.#options = options;
    this.#random = random;
  }

  next(): number {
    return backoffDelayMs(this.#attempt++, this.#options, this.#random);
  }

  reset(): void {
    this.#attempt = 0;
  }
}

export type ReconnectDecision =
  | { action: 'retry'; state: 'backoff' | 'unimplemented'; delayMs: number; reason: string }
  | { action: 'stop'; reason: string };

export interface ReconnectTiming {
  backoff: Backoff;
  unimplementedRetryMs: number;
  typeUnavailableRetryMs: number;
}

/** Decides how to go on after the end of a stream. Without an error the server has closed it. */
export function decideReconnect(
  error: Error | undefined,
  timing: ReconnectTiming,
): ReconnectDecision {
  const retry = (reason: string, delayMs: number): ReconnectDecision => ({
    action: 'retry',
    state: 'backoff',
    delayMs,
    reason,
  });
  if (!error) return retry('stream closed by server', timing.backoff.next());
  const rpcError = ConnectError.from(error);
  // Checked before the reason, which means nothing from a server without the service.
  if (rpcError.code === Code.Unimplemented) {
    return {
      action: 'retry',
      state: 'unimplemented',
      delayMs: timing.unimplementedRetryMs,
      reason: 'ActuatorService unimplemented',
    };
  }
  const reason = connectErrorReason(rpcError);
  switch (reason) {
    case ActuatorErrorReason.REPLACED:
      return { action: 'stop', reason };
    case ActuatorErrorReason.TYPE_UNAVAILABLE:
    case ActuatorErrorReason.PROTOCOL_MISMATCH:
      return retry(reason, timing.typeUnavailableRetryMs);
    default:
      return retry(reason || error.message, timing.backoff.next());
  }
}

const TERMINAL_FULFILL_CODES: ReadonlySet<Code> = new Set([
  Code.NotFound,
  Code.PermissionDenied,
  Code.InvalidArgument,
  Code.FailedPrecondition,
  Code.Unimplemented,
  Code.ResourceExhausted,
]);

/** Whether the server will refuse this answer however often it is sent. */
export function isTerminalFulfillError(error: ConnectError): boolean {
  return TERMINAL_FULFILL_CODES.has(error.code);
}

/** The server's machine-readable reason, or an empty text. */
export function connectErrorReason(error: ConnectError): string {
  for (const detail of error.details) {
    if (!('type' in detail) || detail.type !== 'google.rpc.ErrorInfo') continue;
    const reason = decodeErrorInfoReason(detail.value);
    if (reason) return reason;
  }
  return /\bACTUATOR_[A-Z_]+\b/.exec(error.rawMessage)?.[0] ?? '';
}

/** Reads the one field of an ErrorInfo that matters, its first; empty when the bytes are broken. */
function decodeErrorInfoReason(bytes: Uint8Array): string {
  try {
    const reader = new BinaryReader(bytes);
    while (reader.pos < reader.len) {
      const [field, wireType] = reader.tag();
      if (field === 1 && wireType === WireType.LengthDelimited) return reader.string();
      reader.skip(wireType, field);
    }
  } catch {
    // The message text may still name the reason.
  }
  return '';
}
