import type { RemoteErrorCode } from '../errors/remoteError.ts';

/**
 * Reads ssh's words. A host writes part of them, in its banner or start-up files, so that every
 * pattern takes time in proportion to the text, and those for a login match only ssh's own lines.
 */

const WINDOWS_SHELL_HAS_NO_SH = [
  /(?:^|: )'sh' is not recognized as an internal or external command/m,
  /the term 'sh' is not recognized as (?:the|a) name of a cmdlet/,
];

/** In lower case. The first row with a match decides. */
const FAILURE_RULES: [code: RemoteErrorCode, patterns: RegExp[]][] = [
  // ssh stops at once on these and says why.
  [
    'UNKNOWN',
    [
      /unable to negotiate with/,
      /could not request (?:local|tunnel) forwarding/,
      /remote port forwarding failed/,
    ],
  ],
  // Before the login, since a changed key also turns off passwords.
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
  // Before the login: the shell ran, and a mistyped password may have left its lines behind.
  ['UNSUPPORTED_HOST', WINDOWS_SHELL_HAS_NO_SH],
  [
    'AUTH_FAILED',
    [
      /(?:^|: )permission denied \([\w@.-]+(?:,[\w@.-]+)*\)\.$/m,
      /^permission denied, please try again\.$/m,
      /^received disconnect from .*: too many authentication failures/m,
      // Prompts, which nobody could answer.
      /^(?:[^\s@]+@)+[^\s@']+'s password: /m,
      /^enter passphrase for /m,
      /^bad passphrase, try again for /m,
    ],
  ],
  // "UNKNOWN port" is the pipe of a ProxyCommand, which also closes when the command is broken.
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
  // A banner's words: the check before each run finds the true errors of a configuration.
  ['UNKNOWN', [/bad configuration option|can't open user config file|bad owner or permissions on/]],
];

export interface SshFailure {
  code: RemoteErrorCode;
  /** False when only the exit status told. */
  explained: boolean;
}

/** Why ssh ended before the host said anything; `status` is missing when a signal ended it. */
export function classifySshFailure(stderr: string, status?: number | null): SshFailure {
  const text = foldLines(withoutChannelNoise(stderr));
  const rule = FAILURE_RULES.find(([, patterns]) => patterns.some((each) => each.test(text)));
  if (rule) return { code: rule[0], explained: true };
  return { code: status === 255 ? 'CONNECTION_FAILED' : 'UNKNOWN', explained: false };
}

/** Drops the failures of single forwarded connections, unless one of them was the way to the host. */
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

/** Where a Windows host's own shell says that it has no `sh`. */
export const windowsShellLine = (stderr: string) => splitLines(stderr).find(isWindowsShellLine);

export function socksListenFailed(stderr: string, socksPort: number): boolean {
  const failedPort = new RegExp(`cannot listen to port: ${socksPort}(?!\\d)`);
  return failedPort.test(stderr) || stderr.includes('getaddrinfo(127.0.0.1)');
}

/** Whether a port forward of the user's own configuration failed. */
export function otherForwardFailed(stderr: string, socksPort: number): boolean {
  if (/remote port forwarding failed|tunnel forwarding failed/i.test(stderr)) return true;
  const failedPorts = stderr.matchAll(/cannot listen to port: (\d+)/g);
  if (failedPorts.some(([, port]) => port !== String(socksPort))) return true;
  // One of a unix socket or a tunnel names no port, but neither may ours.
  const failedUnnamed = /could not request (?:local|tunnel) forwarding/i.test(stderr);
  return failedUnnamed && !socksListenFailed(stderr, socksPort);
}

/** Whether the output of `ssh -G` sets a proxy. */
export const usesProxy = (dump: string) =>
  splitLines(dump).some((line) => /^proxy(?:jump|command) (?!none$)/.test(line));

/** Settings for tunnels without a shell, with which the script can't run. */
const UNFIT_SETTINGS = new Map([
  ['forkafterauthentication yes', 'ForkAfterAuthentication=no'],
  ['sessiontype none', 'SessionType=default'],
  ['sessiontype subsystem', 'SessionType=default'],
  ['stdinnull yes', 'StdinNull=no'],
  // ssh would look for our own port, which is an IPv4 one, in the other family only.
  ['addressfamily inet6', 'AddressFamily=any'],
]);

/** What must be said against the output of `ssh -G`. An older ssh doesn't know all of these. */
export const unfitSettings = (dump: string) =>
  splitLines(dump).flatMap((line) => UNFIT_SETTINGS.get(line) ?? []);

/** A value that ssh doesn't know, which it refuses, reads alike but for the full stop. */
const isConfigWarning = (line: string) =>
  / line \d+: (?:deprecated|unsupported) option /.test(line) && !line.endsWith('".');
const SSH_CONFIG_REFUSED = [
  /^(?!command-line:).+: terminating, \d+ bad configuration options$/s,
  /^can't open user config file /,
  /^bad owner or permissions on /,
];
/** The best first. What ssh calls the command line are our own options. */
const SSH_CONFIG_PROBLEM = [
  /^(?!command-line:).+: line \d+: bad configuration option: ./s,
  /^(?!command-line[: ]).+ line \d+: \S/s,
  ...SSH_CONFIG_REFUSED,
];

/** The line in which an `ssh -G` that ended with 255 names what is wrong with the user's files. */
export function sshConfigProblem(stderr: string): string | undefined {
  const lines = splitLines(stderr)
    .map((line) => ({ line, folded: line.toLowerCase() }))
    .filter(({ folded }) => !isConfigWarning(folded));
  const find = (pattern: RegExp) => lines.find(({ folded }) => pattern.test(folded))?.line;
  if (!SSH_CONFIG_REFUSED.some(find)) return undefined;
  return SSH_CONFIG_PROBLEM.map(find).find((line) => line !== undefined);
}

const splitLines = (text: string) => text.split(/\r\n|\r|\n/);

/** In lower case, and with no other line breaks than those that patterns take for one. */
const foldLines = (text: string) =>
  text
    .toLowerCase()
    .replace(/\r\n?/g, '\n')
    .replace(/[\u2028\u2029]/g, ' ');
