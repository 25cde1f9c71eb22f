import { randomUUID } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import { createSecureServer, type ServerHttp2Session } from 'node:http2';
import type { AddressInfo } from 'node:net';
import type { MessageInitShape } from '@bufbuild/protobuf';
import { BinaryWriter, WireType } from '@bufbuild/protobuf/wire';
import { Code, ConnectError, type HandlerContext, type Interceptor } from '@connectrpc/connect';
import { connectNodeAdapter } from '@connectrpc/connect-node';
import {
  type ActuatorRequestSchema,
  ActuatorService,
  type FulfillRequest,
  type NoticeSchema,
  type ReportStatusRequest,
  type ServerMessageSchema,
  type SubscribeAckSchema,
  type SubscribeRequest,
  type UpdateRequest,
} from '../../src/actuator/proto/gen/actuator_pb.js';

type Ack = MessageInitShape<typeof SubscribeAckSchema>;
type StreamItem = MessageInitShape<typeof ServerMessageSchema>;
type NodeHandler = ReturnType<typeof connectNodeAdapter>;

/** A call that the service has received. */
export type Received = { header: Headers } & (
  | { call: 'subscribe'; message: SubscribeRequest; session: ActuatorSession }
  | { call: 'update'; message: UpdateRequest }
  | { call: 'fulfill'; message: FulfillRequest }
  | { call: 'reportStatus'; message: ReportStatusRequest }
);

/** Interval of heartbeats. After 45 seconds without one, clients consider the stream lost. */
const HEARTBEAT_MS = 15_000;
/** Longest wait of a test for a call. */
const MAX_WAIT_MS = 20_000;

/** An error with a machine-readable reason, as the language server sends it. */
export function refusal(code: Code, reason: string, message = 'refused'): ConnectError {
  const value = new BinaryWriter().tag(1, WireType.LengthDelimited).string(reason).finish();
  const error = new ConnectError(message, code);
  error.details.push({ type: 'google.rpc.ErrorInfo', value });
  return error;
}

/** The stream of an accepted Subscribe call, on which a test can send messages. */
export class ActuatorSession {
  readonly token = randomUUID();
  readonly items: ReadableStream<StreamItem>;
  ended = false;
  #out!: ReadableStreamDefaultController<StreamItem>;

  constructor(signal: AbortSignal) {
    this.items = new ReadableStream({
      start: (controller) => {
        this.#out = controller;
      },
    });
    signal.addEventListener('abort', () => this.end());
  }

  send(message: StreamItem['message']): void {
    if (!this.ended) this.#out.enqueue({ message });
  }

  /** Sends a request. With the id of an earlier one, it counts as the same request again. */
  request(value: MessageInitShape<typeof ActuatorRequestSchema>): void {
    this.send({ case: 'request', value });
  }

  notice(notice: MessageInitShape<typeof NoticeSchema>['notice']): void {
    this.send({ case: 'notice', value: { notice } });
  }

  end(): void {
    if (this.ended) return;
    this.ended = true;
    this.#out.close();
  }

  fail(error: ConnectError): void {
    if (this.ended) return;
    this.ended = true;
    this.#out.error(error);
  }
}

/**
 * The language server's actuator service. `handler` serves it in any HTTP/2 server. By default it accepts every
 * Subscribe call, sends heartbeats on its stream, and accepts all answers of live sessions.
 */
export class ActuatorServiceStandin {
  readonly handler: NodeHandler;
  readonly journal: Received[] = [];
  /** Fields of all further acks. They override the defaults, also the session's token. */
  ack: Ack = { actuatorTypeCompatible: true };
  /** Called before each answer. It can delay the answer, or refuse the call by an error. */
  onCall?: (received: Received) => void | Promise<void>;

  readonly #sessions = new Set<ActuatorSession>();
  readonly #arrivals = new EventEmitter().setMaxListeners(0);
  readonly #taken = new Set<Received>();

  constructor({ csrfToken }: { csrfToken: string }) {
    const admit: Interceptor = (next) => (request) => {
      if (!request.header.get('content-type')?.endsWith('proto')) {
        throw refusal(Code.InvalidArgument, 'ACTUATOR_BINARY_REQUIRED');
      }
      if (request.header.get('x-parlune-csrf-token') !== csrfToken) {
        throw new ConnectError('wrong CSRF token', Code.PermissionDenied);
      }
      return next(request);
    };
    this.handler = connectNodeAdapter({
      interceptors: [admit],
      grpc: false,
      grpcWeb: false,
      routes: (router) => {
        router.service(ActuatorService, {
          subscribe: (message, context) => this.#subscribe(message, context),
          update: (message, { requestHeader: header }) =>
            this.#accept({ call: 'update', message, header }),
          fulfill: (message, { requestHeader: header }) =>
            this.#accept({ call: 'fulfill', message, header }),
          reportStatus: (message, { requestHeader: header }) =>
            this.#accept({ call: 'reportStatus', message, header }),
        });
      },
    });
  }

  /** Waits for the next call of this kind, each of which is returned once. */
  async next<C extends Received['call']>(call: C): Promise<Extract<Received, { call: C }>> {
    for (;;) {
      const found = this.journal.find((entry) => entry.call === call && !this.#taken.has(entry));
      if (found) {
        this.#taken.add(found);
        return found as Extract<Received, { call: C }>;
      }
      await once(this.#arrivals, 'arrival', { signal: AbortSignal.timeout(MAX_WAIT_MS) });
    }
  }

  async *#subscribe(message: SubscribeRequest, { signal, requestHeader }: HandlerContext) {
    const session = new ActuatorSession(signal);
    const held = this.#record({ call: 'subscribe', message, header: requestHeader, session });
    // Without a delay, the ack is sent before a test that waits for this call can send anything.
    if (held) await held;
    this.#sessions.add(session);
    session.send({ case: 'ack', value: { sessionToken: session.token, ...this.ack } });
    const beat = () => session.send({ case: 'heartbeat', value: {} });
    const heart = setInterval(beat, HEARTBEAT_MS);
    try {
      yield* session.items;
    } finally {
      clearInterval(heart);
      this.#sessions.delete(session);
    }
  }

  async #accept(received: Exclude<Received, { call: 'subscribe' }>): Promise<object> {
    await this.#record(received);
    const { sessionToken } = received.message;
    for (const { token, ended } of this.#sessions) {
      if (token === sessionToken && !ended) return {};
    }
    throw refusal(Code.NotFound, 'ACTUATOR_SESSION_MISMATCH');
  }

  #record(received: Received): void | Promise<void> {
    this.journal.push(received);
    this.#arrivals.emit('arrival');
    return this.onCall?.(received);
  }
}

/** Starts a server with this service only. `close` breaks off all connections, as a crash would. */
export async function serveActuators(
  service: ActuatorServiceStandin,
  certificate: { cert: string; key: string },
) {
  const server = createSecureServer(certificate, service.handler);
  const sessions = new Set<ServerHttp2Session>();
  server.on('session', (session) => {
    sessions.add(session.once('close', () => sessions.delete(session)));
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const close = async () => {
    if (!server.listening) return;
    server.close();
    for (const session of sessions) session.destroy();
    await once(server, 'close');
  };
  return { port: (server.address() as AddressInfo).port, sessions, close };
}
