/*
 * Turns a `RemoteError` into text for the user. `userMessage` joins up to three parts: an
 * explanation chosen by the error's code and flags, the error's own message, and the path of the
 * log. The explanation comes from a table, unless the error was cancelled, explains itself or
 * points to a Windows host. Some table entries also depend on whether ssh can prompt, which is
 * worked out from the platform and the failed connect.
 */
import { logFilePath } from '../../util/logFile.ts';
import { canPrompt } from '../askpass/prompts.ts';
import { REMOTE_INSTALL_ROOT } from '../remoteServer.ts';
import { isWindowsShellLine } from '../ssh/sshFailures.ts';
import type { RemoteError, RemoteErrorCode } from './remoteError.ts';
import { sanitizeRemoteText } from './sanitizeRemoteText.ts';

/** Whether ssh could prompt the user: in the failed connect, only in the next one, or never. */
type PromptSupport = 'yes' | 'onReconnect' | 'no';

export const LINUX_HOST_NEEDED =
  'Quorvane needs a Linux host on x64 or arm64 with glibc 2.26 or newer.';

const AUTH_FAILED: Record<PromptSupport, string> = {
  yes: 'SSH authentication failed. Check your password, code or keys, then try again.',
  onReconnect: 'SSH authentication failed. Click Reconnect to sign in again.',
  no: "SSH authentication failed. Quorvane can't answer password or code prompts on Windows yet: set up key-based login with ssh-agent, then try again.",
};

/**
 * The `Record` type makes the compiler demand an entry for each code, so a new `RemoteErrorCode`
 * needs a text here. The entries are functions because some wordings depend on prompt support; the
 * others ignore the argument.
 */
const EXPLANATIONS: Record<RemoteErrorCode, (support: PromptSupport) => string> = {
  INVALID_DESTINATION: () =>
    "That SSH host isn't valid. Enter an alias from your SSH config or a host like user@host or user@host:2222.",
  AUTH_FAILED: (support) => AUTH_FAILED[support],
  // Where ssh can't prompt, the user can't accept an unknown key here, so that text sends them to
  // a terminal to save it.
  HOSTKEY_REJECTED: (support) =>
    support === 'no'
      ? "The host's SSH key is unknown or has changed. Save it with ssh in a terminal. If it changed, ask the host's owner first: the connection may be intercepted."
      : "The host's SSH key has changed or isn't trusted. If it changed, ask the host's owner first: the connection may be intercepted.",
  CONNECTION_FAILED: (support) =>
    `Couldn't connect to the SSH host. Check its name, your network and ssh config (e.g. a ProxyCommand), and that ssh to it works in a terminal${support === 'no' ? ' without a prompt' : ''}.`,
  SSH_CONFIG_INVALID: () =>
    "SSH can't use your SSH config file. Fix the problem ssh reports, or choose another config file.",
  FORWARDING_PROHIBITED: () =>
    'SSH port forwarding failed. Make sure the server allows TCP forwarding (AllowTcpForwarding) for your account, then try again.',
  UNSUPPORTED_HOST: () =>
    `The SSH host isn't supported. ${LINUX_HOST_NEEDED} Windows and macOS hosts aren't supported yet.`,
  SHARED_HOME_UNSUPPORTED: () =>
    'Another host that shares your home directory runs the Quorvane server. Connect to that host, or connect again and choose Take Over.',
  INSTALL_FAILED: () =>
    "Couldn't install the Quorvane server on the SSH host. Make sure it has free disk space, and that it or this computer can download from the internet.",
  LS_START_FAILED: () =>
    `The Quorvane server failed to start on the SSH host. See its log in ~/${REMOTE_INSTALL_ROOT}/data on that host.`,
  LS_STOPPED: () => 'The Quorvane server on the SSH host stopped. Reconnect to start it again.',
  CONNECTION_CLOSED: () =>
    'The SSH connection closed. Check your network connection, then reconnect.',
  CANCELLED: () => 'The connection was cancelled.',
  UNKNOWN: () =>
    "Couldn't connect to the SSH host. Try ssh to it in a terminal, and see the Quorvane log for details.",
};

/** The general explanation of an error code. */
export function describeRemoteError(code: string, support: PromptSupport): string {
  // The code is a plain string and may be missing from the table. `Object.hasOwn` also keeps
  // inherited names such as `toString` from being looked up as codes.
  const isKnown = Object.hasOwn(EXPLANATIONS, code);
  if (!isKnown) return `Couldn't connect to the SSH host (${code}).`;
  return EXPLANATIONS[code as RemoteErrorCode](support);
}

/** The full text of an error: its explanation, the message of ssh or the host, and the log's path if that helps. */
export function userMessage(error: RemoteError, label: string): string {
  const what = explanationOf(error, label);
  // A cancellation gets no detail: its explanation is either the message itself or a sentence that
  // replaces it.
  if (error.code === 'CANCELLED') return what;
  // An empty message skips `detailOf`, which could otherwise return a bare "box reported: " for a
  // host labelled `box`.
  const detail = error.message && detailOf(error, label);
  // For an error that explains itself, `what` already is the detail, and the comparison keeps it
  // from appearing twice.
  const text = detail && detail !== what ? `${what}\n${detail}` : what;
  // The text holds only one of the errors that ssh reports about a configuration.
  const logSaysMore =
    error.code === 'UNKNOWN' || (error.code === 'SSH_CONFIG_INVALID' && !error.explainsItself);
  return logSaysMore ? `${text}\n${logsLine()}` : text;
}

/** The application's explanation of an error, without the message of ssh or the host. */
export function explanationOf(error: RemoteError, label: string): string {
  const { code, message, userCancelled, explainsItself } = error;
  if (code === 'CANCELLED') {
    return userCancelled ? message : 'The connection was closed before it finished.';
  }
  // This comes before the choices by code, so a self-explaining error never gets a general text as
  // well.
  if (explainsItself) return detailOf(error, label);
  if (code === 'UNSUPPORTED_HOST' && isWindowsHost(error)) {
    return `Windows SSH hosts aren't supported yet. ${LINUX_HOST_NEEDED}`;
  }
  return describeRemoteError(code, promptSupportOf(error));
}

/** The error's own message, marked as the host's if the host has reported it. */
export function detailOf({ message, reportedByRemote }: RemoteError, label: string): string {
  // With the default options the detail stays on one line, since newlines become spaces, and is
  // cut after 500 characters. The label is added afterwards and doesn't count towards that limit.
  const text = sanitizeRemoteText(message);
  return reportedByRemote ? `${label} reported: ${text}` : text;
}

/**
 * Adds the log's path whatever the code is, unlike `userMessage`, which adds it only for some
 * errors.
 */
export const codeAndLogs = ({ code }: RemoteError) => `Error code: ${code}\n${logsLine()}`;

const logsLine = () => `Logs: ${logFilePath()}`;

/**
 * The platform decides first: without prompts, `couldPrompt` makes no difference. `onReconnect`
 * means that this connect ran without prompts but a later one may ask.
 */
function promptSupportOf({ couldPrompt }: RemoteError): PromptSupport {
  if (!canPrompt()) return 'no';
  return couldPrompt ? 'yes' : 'onReconnect';
}

/** Names that `uname` prints in POSIX environments on Windows. */
const WINDOWS_UNAME = /\b(?:CYGWIN|MINGW|MSYS)\w*_NT\b|\bWindows_NT\b/;

/**
 * The source of the message decides the test. A host's report is searched for a system name:
 * `MINGW64_NT-10.0` matches as `MINGW`, `64` and `_NT`. Other messages are checked for the error
 * line of a Windows shell.
 */
const isWindowsHost = ({ reportedByRemote, message }: RemoteError) =>
  reportedByRemote ? WINDOWS_UNAME.test(message) : isWindowsShellLine(message);
