/*
 * Puts what a script left behind into the answer: its outcome as plain fields, its screenshots as
 * extra blobs with a list that describes them. Attaching changes the given output in place and
 * measures the result as it stands, so fields added afterwards aren't counted against the limits.
 */
import { create, toBinary } from '@bufbuild/protobuf';
import { blobLimitViolation } from '../../actuator/limits.ts';
import type { ActuatorLimits } from '../../actuator/proto/gen/actuator_pb.js';
import {
  ComputerNamedScreenshotSchema,
  ComputerResultSchema,
} from '../../actuator/proto/gen/computer_payload_pb.js';
import { truncateUtf8, utf8Length } from '../../util/utf8.ts';
import type { BatchOutput } from '../batch.ts';
import { failure } from '../errors.ts';
import type { ScriptOutcome } from './contract.ts';
import { SCRIPT_LIMITS, type ScriptScreenshot } from './mediator.ts';

const MAX_FULFILL_FALLBACK_BYTES = 24 * 2 ** 20;
/** Bytes that a blob takes in an answer beside its data. */
const BLOB_OVERHEAD_BYTES = 256;
const MAX_SCRIPT_SHOT_NAME_BYTES = 64;
const MAX_SCRIPT_SHOT_APP_ID_BYTES = 255;
const MAX_SCRIPT_STACK_BYTES = 2048;
const MAX_SCRIPT_ERROR_BYTES = 4096;

/** The fields by which the result tells of a script's outcome. */
export function outcomeFields(outcome: ScriptOutcome) {
  if (outcome.ok) {
    // Counted in UTF-8 bytes, not string length. A script that ran to its end still fails if its
    // value is too long.
    const bytes = utf8Length(outcome.valueJson);
    const { maxValueBytes } = SCRIPT_LIMITS;
    if (bytes <= maxValueBytes) return { ok: true, scriptValueJson: outcome.valueJson };
    return failure(
      `SCRIPT_ERROR: the return value is ${bytes} bytes as JSON (max ${maxValueBytes}); return less`,
    );
  }
  const { code, message, stack } = outcome;
  // Cut twice: a message of 3000 bytes with a stack of 2048 makes 5049 with the line break, which
  // is over the 4096 for the whole.
  const text = stack ? `${message}\n${truncateUtf8(stack, MAX_SCRIPT_STACK_BYTES)}` : message;
  return failure(truncateUtf8(text, MAX_SCRIPT_ERROR_BYTES), code);
}

/** Adds as many of the latest screenshots as the server takes: one more would cost the whole answer. */
export function attachScriptScreenshots(
  output: BatchOutput,
  screenshots: readonly ScriptScreenshot[],
  limits: ActuatorLimits,
): void {
  const { result, blob: frame } = output;
  // A blob that breaks a limit by itself goes first; otherwise older ones would be dropped in vain
  // to make room for it. The filter also copies, so the caller's list stays whole.
  const kept = screenshots.filter(({ blob }) => !blobLimitViolation(blob, limits));
  const list = () => {
    result.extraScreenshots = kept.map(({ name, appId, blob: { widthPx, heightPx } }, index) =>
      create(ComputerNamedScreenshotSchema, {
        name: truncateUtf8(name, MAX_SCRIPT_SHOT_NAME_BYTES),
        blobIndex: index + (frame ? 1 : 0),
        widthPx,
        heightPx,
        appId: truncateUtf8(appId, MAX_SCRIPT_SHOT_APP_ID_BYTES),
      }),
    );
  };
  // Zero means no limit for the first two, but the fallback of 24 MiB for the last.
  const { maxBlobs, maxPayloadBytes, maxFulfillBytes } = limits;
  const isTooMuch = () => {
    const blobs = kept.map(({ blob }) => blob).concat(frame ?? []);
    const payload = toBinary(ComputerResultSchema, result).length;
    const bytes = blobs.map(({ data }) => data.length + BLOB_OVERHEAD_BYTES);
    const size = bytes.reduce((sum, each) => sum + each, payload);
    return (
      blobs.length > (maxBlobs || Number.POSITIVE_INFINITY) ||
      payload > (maxPayloadBytes || Number.POSITIVE_INFINITY) ||
      size > (maxFulfillBytes || MAX_FULFILL_FALLBACK_BYTES)
    );
  };
  // Lists again after each drop, because the indexes shift and the list is part of the measured
  // payload. With a frame, five shots and `maxBlobs` 4, the two oldest go. If the payload alone is
  // too big, the loop ends with no shots.
  for (list(); kept.length > 0 && isTooMuch(); list()) kept.shift();
  output.extraBlobs = kept.map(({ blob }, index) => ({
    ...blob,
    name: `script_screenshot_${index + 1}`,
  }));
}
