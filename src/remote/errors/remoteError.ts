import type { ServerProcess } from '../displace.ts';

export type RemoteErrorCode =
  | 'INVALID_DESTINATION'
  | 'AUTH_FAILED'
  | 'HOSTKEY_REJECTED'
  | 'CONNECTION_FAILED'
  | 'SSH_CONFIG_INVALID'
  | 'FORWARDING_PROHIBITED'
  | 'UNSUPPORTED_HOST'
  | 'SHARED_HOME_UNSUPPORTED'
  | 'INSTALL_FAILED'
  | 'LS_START_FAILED'
  | 'LS_STOPPED'
  | 'CONNECTION_CLOSED'
  | 'CANCELLED'
  | 'UNKNOWN';

/** Another host that shares the home directory and runs the user's server. */
export interface OtherHost {
  /** `live` if that host still renews its claim to the home directory, `unknown` if it never made one. */
  state: 'live' | 'unknown';
  pid: number;
  host: string;
  /** Name of the host that this connection reached. */
  here: string;
}

export interface RemoteErrorOptions {
  /** The host reported the failure, so the message is untrusted. */
  reportedByRemote?: boolean;
  /** An automatic reconnect may help. It only attaches to a running server. */
  retryable?: boolean;
  /** The user cancelled one of ssh's prompts. */
  userCancelled?: boolean;
  /** The failed connect could prompt the user for a password or about a host key. */
  couldPrompt?: boolean;
  /** The message needs no general explanation of its code. */
  explainsItself?: boolean;
  otherHost?: OtherHost;
  /** The server that runs on the host but doesn't answer. */
  deafServer?: ServerProcess;
}

/** The error of calls whose connection or host was given up meanwhile. */
export const cancelled = () => new RemoteError('CANCELLED', 'Connection cancelled.');

/** Any failure in connecting to an SSH host or working with it. */
export class RemoteError extends Error implements RemoteErrorOptions {
  override readonly name = 'RemoteError';
  readonly code: RemoteErrorCode;
  readonly reportedByRemote: boolean;
  readonly retryable: boolean;
  readonly userCancelled: boolean;
  readonly couldPrompt: boolean;
  readonly explainsItself: boolean;
  readonly otherHost?: OtherHost;
  readonly deafServer?: ServerProcess;

  constructor(code: RemoteErrorCode, message: string, options: RemoteErrorOptions = {}) {
    super(message);
    this.code = code;
    this.reportedByRemote = options.reportedByRemote ?? false;
    this.retryable = options.retryable ?? false;
    this.userCancelled = options.userCancelled ?? false;
    this.couldPrompt = options.couldPrompt ?? false;
    this.explainsItself = options.explainsItself ?? false;
    this.otherHost = options.otherHost;
    this.deafServer = options.deafServer;
  }
}

export const errorMessage = (failure: unknown) =>
  failure instanceof Error ? failure.message : String(failure);

export const toRemoteError = (failure: unknown) =>
  failure instanceof RemoteError ? failure : new RemoteError('UNKNOWN', errorMessage(failure));
