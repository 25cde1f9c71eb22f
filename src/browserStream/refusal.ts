import { create } from '@bufbuild/protobuf';
import {
  type BrowserViewerResult,
  BrowserViewerResultSchema,
} from '../actuator/proto/gen/browser_viewer_pb.js';
import { unexpected } from '../util/unexpected.ts';
import { sanitizeNulFreeUtf8 } from './wire/wireText.ts';

const MAX_ERROR_BYTES = 1024;

/** Error codes that viewers know. */
type ErrorCode =
  | 'ACTUATOR_ERROR_CODE_INVALID_REQUEST'
  | 'FAILED_PRECONDITION'
  | 'UNKNOWN_SESSION'
  | 'TAB_NOT_FOUND'
  | 'INVALID_SDP'
  | 'VIEWER_LIMIT'
  | 'CONTROL_REQUIRED';

/** Thrown to refuse a viewer's request. `BrowserViewerHandler` sends its code and text to the viewer. */
export class Refusal extends Error {
  readonly code: ErrorCode;

  constructor(code: ErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

export const invalid = (message: string) =>
  new Refusal('ACTUATOR_ERROR_CODE_INVALID_REQUEST', message);

/** Refusal of a request that the tab, its page or the application can't carry out now. */
export const failed = (message: string) => new Refusal('FAILED_PRECONDITION', message);

export function createBrowserViewerErrorResult(error: Error): BrowserViewerResult {
  const isForeseen = error instanceof Refusal;
  if (!isForeseen) unexpected(error);
  return create(BrowserViewerResultSchema, {
    errorCode: isForeseen ? error.code : 'FAILED_PRECONDITION',
    error: sanitizeNulFreeUtf8(error.message || 'Request failed', MAX_ERROR_BYTES),
  });
}
