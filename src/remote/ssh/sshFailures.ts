import type { RemoteErrorCode } from '../errors/remoteError.ts';

/**
 * Interprets what ssh writes to stderr. The host writes part of it, in its banner or start-up files. So all
 * patterns take linear time, and those for a failed login match only lines that ssh itself has written.
 */

const WINDOWS_SHELL_HAS_NO_SH = [
  /(?:^|: )'sh' is not recognized as an internal or external command/m,
  /the term 'sh' is not recognized as (?:the|a) name of a cmdlet/,
];

/** Error codes with their patterns for stderr in lower case. The first row that matches counts. */
const FAILURE_RULES: [code: RemoteErrorCode, patterns: RegExp[]][] = [
  // ssh exits at once after these messages.
  [
    'UNKNOWN',
    [
      /unable to negotiate with/,
      /could not request (?:local|tunnel) forwarding/,
      /remote port forwarding failed/,
    ],
  ],
  // Before AUTH_FAILED: for a changed host key, ssh also disables passwords.
  ['HOSTKEY_REJECTED', [/host key verification failed/, /remote host identification has changed/]],
  [
    'CONNECTION_FAILED',
    [
      /could not resolve hostname|name or service not known|nodename nor servname provided/,
      /temporary failure in name resolution|no address associated with hostname/,
      /connection refused|connection timed out|operation timed out/,
      /no route to host|network is unreachable|host is down/,
    ],
  ],
  ['FORWARDING_PROHIBITED', [/administratively prohibited|forwarding disabled/]],
  // Before AUTH_FAILED: the login succeeded, perhaps after a mistyped password.
  ['UNSUPPORTED_HOST', WINDOWS_SHELL_HAS_NO_SH],
  [
    'AUTH_FAILED',
    [
      /(?:^|: )permission denied \([\w@.-]+(?:,[\w@.-]+)*\)\.$/m,
      /^permission denied, please try again\.$/m,
      /^received disconnect from .*: too many authentication failures/m,
      // Prompts that ssh printed because it had no askpass program.
      /^(?:[^\s@]+@)+[^\s@']+'s password: /m,
      /^enter passphrase for /m,
      /^bad passphrase, try again for /m,
    ],
  ],
  // "UNKNOWN port" stands for the pipe of a ProxyCommand, which also closes if that command can't run.
  [
    'CONNECTION_CLOSED',
    [
      /^connection (?:closed|reset) by (?!unknown port)/m,
      /^connection to \S+ closed by remote host/m,
      /^timeout, server \S+ not responding/m,
      /(?:^|: )connection to (?!unknown port)\S+ port \d+: broken pipe$/m,
      /^client_loop: send disconnect: broken pipe$/m,
    ],
  ],
  // Only a host's banner says this here: `ssh -G` has found errors in the configuration before.
  ['UNKNOWN', [/bad configuration option|can't open user config file|bad owner or permissions on/]],
];

interface SshFailure {
  code: RemoteErrorCode;
  /** False if no pattern matched, so that only the exit status was known. */
  explained: boolean;
}

/** Why ssh exited before the host's script began. `status` is missing if a signal killed ssh. */
export function classifySshFailure(stderr: string, status?: number | null): SshFailure {
  const text = foldLines(withoutChannelNoise(stderr));
  const rule = FAILURE_RULES.find(([, patterns]) => patterns.some((each) => each.test(text)));
  if (rule) return { code: rule[0], explained: true };
  return { code: status === 255 ? 'CONNECTION_FAILED' : 'UNKNOWN', explained: false };
}

/** Removes errors of forwarded connections, unless the connection to the host itself was forwarded. */
export function withoutChannelNoise(stderr: string): string {
  if (/stdio forwarding failed/i.test(stderr)) return stderr;
  const isNoise = (line: string) => /^\s*channel \d+: open failed: connect failed:/i.test(line);
  return splitLines(stderr)
    .filter((line) => !isNoise(line))
    .join('\n');
}

export const isWindowsShellLine = (text: string) => {
  const folded = foldLines(text);
  return WINDOWS_SHELL_HAS_NO_SH.some((pattern) => pattern.test(folded));
};

/** The line in which the shell of a Windows host says that there is no `sh`. */
export const windowsShellLine = (stderr: string) => splitLines(stderr).find(isWindowsShellLine);

export function socksListenFailed(stderr: string, socksPort: number): boolean {
  const failedPort = new RegExp(`cannot listen to port: ${socksPort}(?!\\d)`);
  return failedPort.test(stderr) || stderr.includes('getaddrinfo(127.0.0.1)');
}

/** Whether a port forward of the user's configuration failed, not the SOCKS port. */
export function otherForwardFailed(stderr: string, socksPort: number): boolean {
  if (/remote port forwarding failed|tunnel forwarding failed/i.test(stderr)) return true;
  const failedPorts = stderr.matchAll(/cannot listen to port: (\d+)/g);
  if (failedPorts.some(([, port]) => port !== String(socksPort))) return true;
  // The message for a Unix socket or a tunnel names no port, but the one for the SOCKS port may not either.
  const failedUnnamed = /could not request (?:local|tunnel) forwarding/i.test(stderr);
  return failedUnnamed && !socksListenFailed(stderr, socksPort);
}

/** Whether the output of `ssh -G` sets a proxy. */
export const usesProxy = (dump: string) =>
  splitLines(dump).some((line) => /^proxy(?:jump|command) (?!none$)/.test(line));

/** Settings in the output of `ssh -G` with which the bootstrap script can't run, and the options that overrule them. */
const UNFIT_SETTINGS = new Map([
  ['forkafterauthentication yes', 'ForkAfterAuthentication=no'],
  ['sessiontype none', 'SessionType=default'],
  ['sessiontype subsystem', 'SessionType=default'],
  ['stdinnull yes', 'StdinNull=no'],
  // The SOCKS port listens on an IPv4 address.
  ['addressfamily inet6', 'AddressFamily=any'],
]);

/** The options that overrule unfit settings in the output of `ssh -G`. Older versions of ssh don't know all of them. */
export const overridesFor = (dump: string) =>
  splitLines(dump).flatMap((line) => UNFIT_SETTINGS.get(line) ?? []);

/** Whether ssh only warns of an old option. An error about an invalid value differs by a full stop at its end. */
const isConfigWarning = (line: string) =>
  / line \d+: (?:deprecated|unsupported) option /.test(line) && !line.endsWith('".');
const SSH_CONFIG_REFUSED = [
  /^(?!command-line:).+: terminating, \d+ bad configuration options$/s,
  /^can't open user config file /,
  /^bad owner or permissions on /,
];
/** Lines that may name the problem, the most precise first. "command-line" refers to the application's own options. */
const SSH_CONFIG_PROBLEM = [
  /^(?!command-line:).+: line \d+: bad configuration option: ./s,
  /^(?!command-line[: ]).+ line \d+: \S/s,
  ...SSH_CONFIG_REFUSED,
];

/** The line in which an `ssh -G` that exited with 255 names the problem in the user's files. */
export function sshConfigProblem(stderr: string): string | undefined {
  const lines = splitLines(stderr)
    .map((line) => ({ line, folded: line.toLowerCase() }))
    .filter(({ folded }) => !isConfigWarning(folded));
  const find = (pattern: RegExp) => lines.find(({ folded }) => pattern.test(folded))?.line;
  if (!SSH_CONFIG_REFUSED.some(find)) return undefined;
  return SSH_CONFIG_PROBLEM.map(find).find((line) => line !== undefined);
}

const splitLines = (text: string) => text.split(/\r\n|\r|\n/);

/** Lower-cases a text and leaves only "\n" as a line break, as `^` and `$` in patterns match at others, too. */
const foldLines = (text: string) =>
  text
    .toLowerCase()
    .replace(/\r\n?/g, '\n')
    .replace(/[\u2028\u2029]/g, ' ');
