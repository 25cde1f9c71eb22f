import type { DescMessage, Message, MessageShape } from '@bufbuild/protobuf';
import type { Code, Transport } from '@connectrpc/connect';
import type {
  ActuatorErrorCode,
  ActuatorStatus,
  ActuatorStatusReport,
  Blob,
  DegradedReason,
  LeaseStatus,
  SubscribeAck,
} from './proto/gen/actuator_pb.js';
import type { BackoffOptions } from './reconnect.ts';

/**
 * Serves one actuator type. The client waits for `hello` alone, and an error thrown by any other method
 * doesn't end the stream.
 */
export interface ActuatorHandler<
  Hello extends DescMessage = DescMessage,
  Request extends DescMessage = DescMessage,
  Result extends DescMessage = DescMessage,
> {
  readonly actuatorType: string;
  readonly actuatorId: string;
  readonly actuatorTypeVersion: number;
  readonly schemas: {
    readonly hello: Hello;
    readonly request: Request;
    readonly result: Result;
    readonly notice?: DescMessage;
  };
  /** Called before every attempt to subscribe. */
  hello(): HelloResult<Hello> | Promise<HelloResult<Hello>>;
  /** Requests run side by side, but never two with the same id. */
  onRequest(
    request: IncomingRequest<Request>,
    context: RequestContext<Result>,
  ): void | Promise<void>;
  /** Right after this call the client sends the reports in `replaying` again. */
  onSubscribed?(ack: SubscribeAck, replaying: readonly ActuatorStatusReport[]): void;
  onNotice?(notice: ActuatorNotice): void;
  /** An acknowledged stream ended; `resubscribe()` from here reconnects without a wait. */
  onStreamLost?(reason: string): void;
  /** The client is about to wait before it subscribes again. */
  onSubscribeFailed?(failure: SubscribeFailure): void;
}

export interface HelloResult<Hello extends DescMessage = DescMessage> {
  hello: MessageShape<Hello>;
  /** The conversations that the actuator serves. */
  conversationIds: readonly string[];
  /** HEALTHY or DEGRADED. Ignored once `reportStatus` has told how the actuator fares. */
  initialStatus?: StatusReportInit;
}

export interface IncomingRequest<Request extends DescMessage = DescMessage> {
  requestId: string;
  rootConversationId: string;
  rillowId: string;
  /** The request's deadline by the language server's clock; 0 if there is none. */
  deadlineUnixMs: number;
  redispatchable: boolean;
  attempt: number;
  payload: MessageShape<Request>;
}

/** One request under way, to be answered exactly once: a second answer throws. */
export interface RequestContext<Result extends DescMessage = DescMessage> {
  readonly requestId: string;
  /** Aborted when the client gives up on the request; an answer still goes out then. */
  readonly signal: AbortSignal;
  readonly abandoned: boolean;
  readonly isSettled: boolean;
  /** Never rejects; resolves when the attempts to deliver end. */
  fulfill(result: MessageShape<Result>, blobs?: readonly BlobInit[]): Promise<FulfillResult>;
  fail(code: ActuatorErrorCode, message: string): Promise<FulfillResult>;
}

export type BlobInit = Pick<Blob, 'name' | 'data' | 'mimeType' | 'widthPx' | 'heightPx'>;

export type FulfillResult = (
  | { status: 'delivered' }
  /** The server refused the answer for good. */
  | { status: 'rejected'; code: Code; reason: string }
  /** The request's deadline passed before the server took the answer. */
  | { status: 'expired' }
  /** The client was stopped. */
  | { status: 'stopped' }
) & {
  /** The server got an error in place of a result that was too large. */
  limitExceeded?: true;
};

export type ActuatorNotice = { leaseStatus: LeaseStatus } | { payload: Message };

export interface SubscribeFailure {
  reason: string;
  state: 'backoff' | 'unimplemented';
  /** Whether the stream that just ended had been acknowledged. */
  acked: boolean;
}

export interface StatusReportInit {
  status: ActuatorStatus;
  /** The conversation that the report is about. Empty: the whole actuator. */
  rootConversationId?: string;
  degradedReason?: DegradedReason;
  detail?: string;
}

export interface ActuatorUpdate<Hello extends DescMessage = DescMessage> {
  hello?: MessageShape<Hello>;
  conversationIds?: readonly string[];
}

export type RegistrationState =
  'stopped' | 'connecting' | 'subscribed' | 'backoff' | 'unimplemented';

/** An actuator that is registered on a client. */
export interface Registration<Hello extends DescMessage = DescMessage> {
  readonly actuatorType: string;
  readonly actuatorId: string;
  readonly state: RegistrationState;
  /** The pause fences that the language server held at the latest ack. */
  readonly activePauses: readonly ActuatorStatusReport[];
  /** Changes what is advertised; resolves once the language server knows. */
  update(next: ActuatorUpdate<Hello>): Promise<void>;
  /**
   * Resolves to whether the language server got the report. One that it didn't get is sent again
   * after the next subscribe, while no newer one has replaced it. Never rejects.
   */
  reportStatus(init: StatusReportInit): Promise<boolean>;
  /** Subscribes afresh without a wait, also after `unsubscribe`. */
  resubscribe(): void;
  /** Tells the language server that the actuator goes away, and takes it off the client. */
  unsubscribe(): Promise<void>;
}

/**
 * Makes the transport to the language server. The client calls it again after every lost stream, so it
 * must be cheap. An error thrown here counts as a failed call.
 */
export type TransportFactory = () => Transport;

export interface ActuatorLogger {
  debug(message: string, ...more: unknown[]): void;
  info(message: string, ...more: unknown[]): void;
  warn(message: string, ...more: unknown[]): void;
  error(message: string, ...more: unknown[]): void;
}

export interface ActuatorClientOptions {
  transportFactory: TransportFactory;
  /** Which application this is. */
  clientName: string;
  clientVersion: string;
  /** Default: a new id for each run of the client. */
  clientInstanceId?: string;
  logger?: ActuatorLogger;
  backoff?: BackoffOptions;
  unimplementedRetryMs?: number;
  typeUnavailableRetryMs?: number;
  /** How long a stream may be silent, and how long a handler's hello may take. */
  heartbeatTimeoutMs?: number;
  updateDebounceMs?: number;
  /** Shortest timeout of a call that delivers an answer. */
  fulfillRpcTimeoutMs?: number;
  /** Random numbers below 1 for the jitter of every backoff. */
  random?: () => number;
}
