/** What tests of actuators share: a server over real TLS and HTTP/2, a client, a handler. */
import type { TestContext } from 'node:test';
import { create } from '@bufbuild/protobuf';
import { anyPack } from '@bufbuild/protobuf/wkt';
import { ActuatorClient } from '../src/actuator/client.ts';
import type {
  ActuatorClientOptions,
  ActuatorHandler,
  RequestContext,
} from '../src/actuator/contract.ts';
import { nodeTransportFactory } from '../src/actuator/nodeTransport.ts';
import {
  ComputerViewerHelloSchema,
  ComputerViewerRequestSchema,
  ComputerViewerResultSchema,
} from '../src/actuator/proto/gen/computer_viewer_pb.js';
import { MAX_TIMER_MS } from '../src/actuator/timers.ts';
import {
  ActuatorServiceStandin,
  serveActuators,
} from '../standins/languageServer/actuatorService.ts';
import { makeCertificate } from './certificates.ts';

const CSRF = 'admin-token';
const certificate = makeCertificate();
const undo: (() => unknown)[] = [];

/** Closes what a test has opened, the latest first. */
export async function cleanUp() {
  for (const step of undo.splice(0).reverse()) await step();
}

export async function serve() {
  const ls = new ActuatorServiceStandin({ csrfToken: CSRF });
  const server = await serveActuators(ls, certificate);
  undo.push(server.close);
  return { ls, certificate, ...server };
}

/** A client for the server, and its log. */
export function connect(port: () => number, options: Partial<ActuatorClientOptions> = {}) {
  const log: string[] = [];
  const note = (message: string) => log.push(message);
  const transports = nodeTransportFactory({
    getPort: port,
    getCsrfToken: () => CSRF,
    pinnedCertsPem: [certificate.cert],
  });
  const client = new ActuatorClient({
    transportFactory: transports,
    clientName: 'test',
    clientVersion: '1.2.3',
    logger: { debug: note, info: note, warn: note, error: note },
    backoff: { initialMs: 5, maxMs: 20, jitter: 0 },
    updateDebounceMs: 10,
    ...options,
  });
  undo.push(async () => {
    await client.stop();
    transports.close();
  });
  return { client, log };
}

/**
 * Keeps timers that begin from now on from firing. While Node mocks timers, connections can't clear their earlier
 * ones, which then throw after the test.
 */
export function holdNewTimers(t: TestContext): void {
  const { setTimeout } = globalThis;
  t.mock.method(globalThis, 'setTimeout', () => setTimeout(() => {}, MAX_TIMER_MS).unref());
}

type Viewer = ActuatorHandler<
  typeof ComputerViewerHelloSchema,
  typeof ComputerViewerRequestSchema,
  typeof ComputerViewerResultSchema
>;

export const hello = (desktopLabel: string) => create(ComputerViewerHelloSchema, { desktopLabel });
export const result = (answerSdp: string) => create(ComputerViewerResultSchema, { answerSdp });
export const payload = anyPack(
  ComputerViewerRequestSchema,
  create(ComputerViewerRequestSchema, { sessionId: 'viewer' }),
);

/** A handler that notes its calls, and leaves the answers to the test. */
export function viewer(overrides: Partial<Viewer> = {}) {
  const contexts: RequestContext<typeof ComputerViewerResultSchema>[] = [];
  const events: string[] = [];
  const handler: Viewer = {
    actuatorType: 'computer_viewer',
    actuatorId: 'desk',
    actuatorTypeVersion: 1,
    schemas: {
      hello: ComputerViewerHelloSchema,
      request: ComputerViewerRequestSchema,
      result: ComputerViewerResultSchema,
    },
    hello: () => ({ hello: hello('own'), conversationIds: ['own'] }),
    onRequest: ({ requestId, payload }, context) => {
      events.push(`request ${requestId} ${payload.sessionId}`);
      contexts.push(context);
    },
    onStreamLost: (reason) => events.push(`lost ${reason}`),
    onSubscribeFailed: ({ reason, state, acked }) =>
      events.push(`failed ${reason}, ${state}, ${acked}`),
    ...overrides,
  };
  return { handler, contexts, events };
}
