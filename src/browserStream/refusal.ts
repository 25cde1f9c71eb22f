import { create } from '@bufbuild/protobuf';
import {
  type BrowserViewerResult,
  BrowserViewerResultSchema,
} from '../actuator/proto/gen/browser_viewer_pb.js';
import { sanitizeNulFreeUtf8 } from './wire/wireText.ts';

const MAX_ERROR_BYTES = 1024;

/** The words by which a viewer knows what went wrong. */
export type ErrorCode =
  | 'ACTUATOR_ERROR_CODE_INVALID_REQUEST'
  | 'FAILED_PRECONDITION'
  | 'UNKNOWN_SESSION'
  | 'TAB_NOT_FOUND'
  | 'INVALID_SDP'
  | 'VIEWER_LIMIT'
  | 'CONTROL_REQUIRED';

/** Thrown wherever a viewer's request ends, and answered in one place. */
export class Refusal extends Error {
  readonly code: ErrorCode;

  constructor(code: ErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

export const invalid = (message: string) =>
  new Refusal('ACTUATOR_ERROR_CODE_INVALID_REQUEST', message);

export function createBrowserViewerErrorResult(error: unknown): BrowserViewerResult {
  const { code: errorCode = 'FAILED_PRECONDITION', message } = error as Partial<Refusal>;
  const text = sanitizeNulFreeUtf8(message || 'Request failed', MAX_ERROR_BYTES);
  return create(BrowserViewerResultSchema, { errorCode, error: text });
}
