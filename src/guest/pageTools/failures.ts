/** A failed request about a page's tools. The Hub page gets it as a value, not as an error. */
export interface WebMcpFailure {
  ok: false;
  errorCode: WebMcpErrorCode;
  error: string;
}

type WebMcpErrorCode =
  | 'WEBMCP_DISABLED'
  | 'GUEST_UNAVAILABLE'
  | 'ORIGIN_MISMATCH'
  | 'INSECURE_CONTEXT'
  | 'IDP_OR_PAYMENT_BLOCKED'
  | 'INVALID_ARGS'
  | 'TOOL_NOT_FOUND'
  | 'CANCELLED'
  | 'TOOL_EXECUTION_ERROR'
  | 'INVALID_RESULT'
  | 'TIMEOUT'
  | 'NAVIGATED'
  /** The tool may or may not have done its work. */
  | 'OUTCOME_UNKNOWN';

export const failure = (errorCode: WebMcpErrorCode, error: string): WebMcpFailure => ({
  ok: false,
  errorCode,
  error,
});

export const WEBMCP_DISABLED_FAILURE = failure('WEBMCP_DISABLED', 'WebMCP is disabled');
export const PROTECTED_SURFACE_FAILURE = failure(
  'IDP_OR_PAYMENT_BLOCKED',
  'WebMCP is blocked on identity provider and payment pages',
);
