/** What tests of desktop actions share: a registered desktop, and a server that sends it requests. */
import assert from 'node:assert/strict';
import { create, type MessageInitShape } from '@bufbuild/protobuf';
import { anyPack, anyUnpack } from '@bufbuild/protobuf/wkt';
import {
  ActuatorErrorCode,
  ActuatorStatus,
  type FulfillRequest,
} from '../src/actuator/proto/gen/actuator_pb.js';
import {
  type ComputerActionSchema,
  ComputerActionType,
  ComputerRequestSchema,
  type ComputerResult,
  ComputerResultSchema,
} from '../src/actuator/proto/gen/computer_payload_pb.js';
import type { AgentActivity } from '../src/computerActuator/agents.ts';
import {
  type RegisterComputerActuatorOptions,
  registerComputerActuator,
} from '../src/computerActuator/registration.ts';
import { DesktopSurface } from '../standins/desktop/surface.ts';
import type {
  ActuatorServiceStandin,
  ActuatorSession,
  Received,
} from '../standins/languageServer/actuatorService.ts';
import { cleanUp, connect, serve } from './actuator.ts';
import { until } from './until.ts';

type Action = MessageInitShape<typeof ComputerActionSchema>;
type Request = Omit<MessageInitShape<typeof ComputerRequestSchema>, '$typeName'>;

const surfaces: DesktopSurface[] = [];

/** Fails if a surface got a call that its contract forbids. */
export async function cleanUpDesktops() {
  await cleanUp();
  const faults = surfaces.splice(0).flatMap((surface) => surface.faults);
  assert.deepEqual(faults, []);
}

export const action = (type: keyof typeof ComputerActionType, fields: Action = {}): Action => ({
  type: ComputerActionType[type],
  ...fields,
});

/** Fields of a request by an agent that has taken a screenshot of the surface before. */
export const seen = {
  expectedDisplayId: 1,
  expectedWidthPoints: 1512,
  expectedHeightPoints: 982,
  allowedBundleIds: ['example.notes', 'example.browser'],
};

export async function desktop(
  options: Partial<RegisterComputerActuatorOptions> = {},
  prepare: (surface: DesktopSurface) => void = () => {},
) {
  const { ls, port } = await serve();
  const { client } = connect(() => port);
  const surface = new DesktopSurface();
  surfaces.push(surface);
  prepare(surface);
  const log: string[] = [];
  const activities: AgentActivity[] = [];
  const registration = registerComputerActuator({
    client,
    driver: surface,
    refreshIntervalMs: 0,
    log: (line) => log.push(line),
    onAgentActivity: (activity) => activities.push(activity),
    ...options,
  });
  client.start();
  let { session, message: subscribe } = await ls.next('subscribe');
  await until('a stream', () => registration.state().connected);

  return {
    ls,
    client,
    surface,
    registration,
    log,
    activities,
    subscribe,
    ...agents(ls, () => session),
    lease: (ownerConversationId: string, agentActive: boolean, pausedByUser = false) =>
      session.notice({
        case: 'leaseStatus',
        value: { ownerConversationId, agentActive, pausedByUser },
      }),
    /** Ends the stream, and waits for the next one. */
    async reconnect(): Promise<void> {
      session.end();
      ({ session, message: subscribe } = await ls.next('subscribe'));
    },
    /** The reports and answers that the server got, in order. */
    journal: () => ls.journal.flatMap(brief),
  };
}

/** Sends agents' requests over the language server's current session. */
export function agents(ls: ActuatorServiceStandin, session: () => ActuatorSession) {
  /** The agent's id is the first word of the request's: `a 1` and `a 2` come from agent `a`. */
  const request = (requestId: string, fields: Request, rillowId = requestId.split(' ')[0]) => {
    const payload = anyPack(ComputerRequestSchema, create(ComputerRequestSchema, fields));
    session().request({ requestId, rillowId, rootConversationId: 'root', payload });
  };
  const answer = async (requestId: string) => {
    const message = await until(`the answer to ${requestId}`, () =>
      ls.journal
        .flatMap((entry) => (entry.call === 'fulfill' ? [entry.message] : []))
        .find((message) => message.requestId === requestId),
    );
    return { ...decode(message), blobs: message.blobs };
  };
  return {
    request,
    answer,
    /** Sends a request and waits for its answer. */
    async run(requestId: string, fields: Request): Promise<ComputerResult> {
      request(requestId, fields);
      return (await answer(requestId)).result;
    },
  };
}

function decode({ outcome }: FulfillRequest) {
  const result = outcome.case === 'payload' && anyUnpack(outcome.value, ComputerResultSchema);
  const failed = outcome.case === 'error' ? ActuatorErrorCode[outcome.value.code] : undefined;
  return { result: result || create(ComputerResultSchema), failed };
}

function brief(entry: Received): string[] {
  if (entry.call === 'reportStatus') {
    const { status = 0, rootConversationId = '', detail = '' } = entry.message.status ?? {};
    const text = detail.replace(/@\d+/, '@time');
    return [[ActuatorStatus[status], rootConversationId, text].filter(Boolean).join(' ')];
  }
  if (entry.call !== 'fulfill') return [entry.call];
  const { result, failed } = decode(entry.message);
  return [`${entry.message.requestId}: ${failed ?? (result.errorCode || 'ok')}`];
}
