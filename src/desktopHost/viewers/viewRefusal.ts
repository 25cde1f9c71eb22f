/** The codes that remote devices understand. */
type ViewRefusalCode =
  | 'UNKNOWN_SESSION'
  | 'INVALID_SDP'
  | 'NO_STREAMS'
  | 'INVALID_DEVICE'
  | 'PAIRING_PENDING'
  | 'PAIRING_DENIED'
  | 'VIEWER_LIMIT';

/** Thrown if a viewer may not watch the agents. */
export class ViewRefusal extends Error {
  readonly code: ViewRefusalCode;

  constructor(code: ViewRefusalCode, message: string) {
    super(message);
    this.code = code;
  }
}
