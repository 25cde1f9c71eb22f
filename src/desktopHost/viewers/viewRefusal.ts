/** The codes that devices elsewhere understand. */
type ViewRefusalCode =
  | 'UNKNOWN_SESSION'
  | 'INVALID_SDP'
  | 'NO_STREAMS'
  | 'INVALID_DEVICE'
  | 'PAIRING_PENDING'
  | 'PAIRING_DENIED'
  | 'VIEWER_LIMIT';

/** Why a viewer doesn't get to see the agents. */
export class ViewRefusal extends Error {
  readonly code: ViewRefusalCode;

  constructor(code: ViewRefusalCode, message: string) {
    super(message);
    this.code = code;
  }
}
