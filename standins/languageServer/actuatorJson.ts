// Turns messages of actuators into JSON and back, for tests in other processes.
import {
  createRegistry,
  type DescMessage,
  fromJson,
  type JsonValue,
  toJson,
} from '@bufbuild/protobuf';
import {
  ActuatorRequestSchema,
  FulfillRequestSchema,
  ReportStatusRequestSchema,
  SubscribeRequestSchema,
  UpdateRequestSchema,
} from '../../src/actuator/proto/gen/actuator_pb.js';
import { file_browser_viewer } from '../../src/actuator/proto/gen/browser_viewer_pb.js';
import { file_computer_payload } from '../../src/actuator/proto/gen/computer_payload_pb.js';
import { file_computer_viewer } from '../../src/actuator/proto/gen/computer_viewer_pb.js';
import type { ActuatorServiceStandin, Received } from './actuatorService.ts';

const registry = createRegistry(file_computer_payload, file_computer_viewer, file_browser_viewer);

const SCHEMAS: Record<Received['call'], DescMessage> = {
  subscribe: SubscribeRequestSchema,
  update: UpdateRequestSchema,
  fulfill: FulfillRequestSchema,
  reportStatus: ReportStatusRequestSchema,
};

/** A received message as JSON, including its payload. */
export const jsonOf = ({ call, message }: Received): JsonValue =>
  toJson(SCHEMAS[call], message, { registry });

/** Sends a request to the actuator of that type, on the stream that it has opened last. */
export function sendRequest(
  { journal }: ActuatorServiceStandin,
  actuatorType: string,
  request: JsonValue,
): void {
  const subscribed = journal.findLast(
    (entry) => entry.call === 'subscribe' && entry.message.actuatorType === actuatorType,
  );
  if (subscribed?.call !== 'subscribe')
    throw new Error(`No actuator has subscribed as ${actuatorType}`);
  subscribed.session.request(fromJson(ActuatorRequestSchema, request, { registry }));
}
