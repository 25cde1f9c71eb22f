import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';

/** Status texts for the user, by the word with which the host's script reports its progress. */
const STATUS_TEXTS: Record<string, (label: string) => string> = {
  checking: (label) => `Checking ${label}…`,
  waiting: (label) => `Waiting for another window to finish installing on ${label}…`,
  'invalid binary removed': (label) => `Replacing an invalid server binary on ${label}…`,
  downloading: (label) => `Downloading the Quorvane server on ${label}…`,
  installed: (label) => `Installed the Quorvane server on ${label}.`,
  starting: (label) => `Starting the Quorvane server on ${label}…`,
  attached: (label) => `Connecting to the running server on ${label}…`,
  replacing: (label) => `Restarting the Quorvane server on ${label}…`,
  'checking other host': () => 'Checking whether another host still runs your Quorvane server…',
  'taking over': (label) => `Moving the Quorvane server to ${label}…`,
};

/** The user's text for a status word, or undefined for an unknown one, which the user never sees. */
export const describeStatus = (word: string, label: string) =>
  Object.hasOwn(STATUS_TEXTS, word) ? STATUS_TEXTS[word]?.(label) : undefined;

/** Whether a status text means that the running server is stopped and another one started. */
export const isRestartStatus = (status: string, label: string) =>
  ['replacing', 'taking over'].some((word) => describeStatus(word, label) === status);

/** ssh's exit status, with the last line that it wrote to stderr. */
export function describeExit(
  code: number | null,
  signal: NodeJS.Signals | null,
  stderr: string,
): string {
  // A forwarded connection that failed doesn't make ssh exit.
  const isReason = (line: string) => line && !/^channel \d+: open failed/i.test(line);
  const reason = stderr
    .split('\n')
    .map((line) => line.trim())
    .findLast(isReason);
  const how = signal ? `signal ${signal}` : `exit code ${code}`;
  return reason
    ? `ssh exited (${how}): ${sanitizeRemoteText(reason, 300)}`
    : `ssh exited (${how}).`;
}
