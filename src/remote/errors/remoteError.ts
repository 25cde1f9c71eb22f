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
  /** Whether that host still renews its claim, or left none that names the server. */
  state: 'live' | 'unknown';
  pid: number;
  host: string;
  /** The host that this connection reached. */
  here: string;
}

export interface RemoteErrorOptions {
  /** The host itself reported the failure: the message is its own, untrusted words. */
  reportedByRemote?: boolean;
  /** An automatic reconnect, which only attaches, may help. */
  retryable?: boolean;
  /** The user cancelled one of ssh's prompts. */
  userCancelled?: boolean;
  /** The failed run could have asked for a password or a host key. */
  couldPrompt?: boolean;
  /** The message is all that the user needs to read. */
  explainsItself?: boolean;
  otherHost?: OtherHost;
  /** A server that runs on the host, but doesn't answer. */
  deafServer?: ServerProcess;
}

/** What everybody gets whose host or connection was taken from under them. */
export const cancelled = () => new RemoteError('CANCELLED', 'Connection cancelled.');

/** Every failure of the work with an SSH host. */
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
