import { toBinary } from '@bufbuild/protobuf';
import { truncateUtf8, utf8Length } from '../util/utf8.ts';
import type { BlobInit } from './contract.ts';
import {
  type ActuatorLimits,
  BlobSchema,
  type FulfillRequest,
  FulfillRequestSchema,
} from './proto/gen/actuator_pb.js';

/** Limits of the actuator protocol. The server's ack may replace those that it has a field for. */
export const ENVELOPE_LIMITS = {
  maxActuatorTypeBytes: 32,
  maxActuatorIdBytes: 128,
  maxIdBytes: 256,
  maxClientFieldBytes: 64,
  maxConversationIds: 256,
  maxHelloBytes: 65_536,
  maxDetailBytes: 256,
  maxErrorBytes: 16_384,
} as const;

/** What the agent reads in place of a result that breaks a limit. */
export const RESULT_EXCEEDS_LIMITS = 'result exceeds limits';

/** Thrown for a value that the language server would refuse. */
export class ActuatorLimitError extends Error {
  override name = 'ActuatorLimitError';
}

type Limits = ActuatorLimits | undefined;

const ACTUATOR_TYPE = /^[a-z][a-z0-9_]{0,31}$/;
const ACTUATOR_ID = /^[A-Za-z0-9._:-]{1,128}$/;

export function validateActuatorType(type: string): void {
  if (!ACTUATOR_TYPE.test(type)) throw new ActuatorLimitError(`invalid actuator type "${type}"`);
}

export function validateActuatorId(id: string): void {
  if (!ACTUATOR_ID.test(id)) throw new ActuatorLimitError(`invalid actuator_id "${id}"`);
}

export function validateClientField(field: string, value: string): void {
  const bytes = utf8Length(value);
  const max = ENVELOPE_LIMITS.maxClientFieldBytes;
  if (bytes > max) {
    throw new ActuatorLimitError(`${field} is ${bytes} bytes; the limit is ${max}`);
  }
}

/** The server's limit, or the protocol's where the server set none. */
function limit(
  limits: Limits,
  name: 'maxConversationIds' | 'maxIdBytes' | 'maxHelloBytes' | 'maxDetailBytes' | 'maxErrorBytes',
): number {
  const set = limits?.[name] ?? 0;
  return set > 0 ? set : ENVELOPE_LIMITS[name];
}

export function checkHelloBytes(size: number, limits?: Limits): void {
  const max = limit(limits, 'maxHelloBytes');
  if (size > max) throw new ActuatorLimitError(`hello is ${size} B, max ${max} B`);
}

export function clampConversationIds(
  ids: readonly string[],
  limits?: Limits,
): { kept: string[]; dropped: number } {
  const maxBytes = limit(limits, 'maxIdBytes');
  const fitting = ids.filter((id) => id && utf8Length(id) <= maxBytes);
  const kept = [...new Set(fitting)].slice(0, limit(limits, 'maxConversationIds'));
  return { kept, dropped: ids.length - kept.length };
}

export function clampDetail(detail: string, limits?: Limits): string {
  return truncateUtf8(detail, limit(limits, 'maxDetailBytes'));
}

export function clampErrorMessage(message: string, limits?: Limits): string {
  return truncateUtf8(message, limit(limits, 'maxErrorBytes'));
}

/**
 * Bytes that an answer takes on the wire. Throws if the answer can't be encoded, yet doesn't copy the
 * blobs' data: screenshots are large.
 */
export function fulfillSize(request: FulfillRequest): number {
  let size = toBinary(FulfillRequestSchema, { ...request, blobs: [] }).length;
  for (const blob of request.blobs) {
    const rest = toBinary(BlobSchema, { ...blob, data: new Uint8Array() }).length;
    const { length } = blob.data;
    size += fieldSize(rest + (length && fieldSize(length)));
  }
  return size;
}

/** Bytes of a field with its tag and its length, which takes a byte for each 7 bits. */
function fieldSize(length: number): number {
  return 1 + Math.ceil((32 - Math.clz32(length | 1)) / 7) + length;
}

const exceeds = (size: number, max: number) => max > 0 && size > max;

/** The first limit of the server that a blob breaks by itself, in words. */
export function blobLimitViolation(
  { name, data, mimeType, widthPx, heightPx }: BlobInit,
  { maxBlobBytes, blobMimeTypes: allowed, maxBlobDimensionPx }: ActuatorLimits,
): string | undefined {
  if (exceeds(data.length, maxBlobBytes)) {
    return `blob "${name}" is ${data.length} B, max ${maxBlobBytes} B`;
  }
  if (allowed.length > 0 && !allowed.includes(mimeType)) {
    return `blob "${name}" has MIME type "${mimeType}", allowed: ${allowed.join(', ')}`;
  }
  if (exceeds(Math.max(widthPx, heightPx), maxBlobDimensionPx)) {
    return `blob "${name}" is ${widthPx}x${heightPx} px, max ${maxBlobDimensionPx} px`;
  }
  return undefined;
}

/** The first limit of the server that an answer breaks, in words. */
export function fulfillLimitViolation(
  request: FulfillRequest,
  limits: Limits,
  size = fulfillSize(request),
): string | undefined {
  if (!limits) return undefined;
  const { outcome, blobs } = request;
  const { maxPayloadBytes, maxBlobs, maxFulfillBytes } = limits;

  const payload = outcome.case === 'payload' ? outcome.value.value.length : 0;
  if (exceeds(payload, maxPayloadBytes)) return `payload is ${payload} B, max ${maxPayloadBytes} B`;
  if (exceeds(blobs.length, maxBlobs)) return `${blobs.length} blobs, max ${maxBlobs}`;
  for (const blob of blobs) {
    const violation = blobLimitViolation(blob, limits);
    if (violation) return violation;
  }
  if (exceeds(size, maxFulfillBytes)) return `fulfill is ${size} B, max ${maxFulfillBytes} B`;
  return undefined;
}
