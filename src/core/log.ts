import { session } from 'electron';
import log from 'electron-log/main.js';
import { redactUrlsIn } from '../languageServer/redaction.ts';
import { atMostPerSecond } from '../util/rateLimits.ts';

/** Removes one-time tokens from Electron's warnings about pages that failed to load. */
export function redactWarnings(): void {
  // Prepended, to run before Node's own listener, which prints the warnings.
  process.prependListener('warning', (warning) => {
    warning.message = redactUrlsIn(warning.message);
    warning.stack = redactUrlsIn(warning.stack ?? '');
  });
}

/** Log lines a second. Pages, hosts and servers can cause lines, and each one is written synchronously. */
const MAX_LINES_PER_SECOND = 200;
/** Characters logged of each text: more than the longest stack trace of a crash. */
const MAX_TEXT = 200_000;

type Hook = (typeof log.hooks)[number];
type Line = ReturnType<Hook>;

/** A hook for `electron-log` that limits the rate and length of log lines. */
export function limitLines(): Hook {
  const mayLog = atMostPerSecond(MAX_LINES_PER_SECOND);
  let current: Line = false;
  let heard: Line = false;
  let isFlooded = false;
  return (message) => {
    // The hook is called twice for each line: for the file and for the terminal.
    if (message === current) return heard;
    current = message;
    const isInTime = mayLog();
    const data = isInTime ? message.data.map(shorten) : ['Too many lines: some are left out.'];
    heard = (isInTime || !isFlooded) && { ...message, data };
    isFlooded = !isInTime;
    return heard;
  };
}

function shorten(part: unknown): unknown {
  // The stack begins with the error's message, whose text may come from a page.
  const text = part instanceof Error ? part.stack : part;
  return typeof text === 'string' && text.length > MAX_TEXT ? text.slice(0, MAX_TEXT) : part;
}

/** Writes all that the main process logs to the log file, too. */
export function writeLogFile(): void {
  // Pages of the built-in browser must not get the library's preload script. Their sessions are created later.
  const options = { getSessions: () => [session.defaultSession], includeFutureSession: false };
  log.initialize(options);
  // Otherwise each line would be sent to all pages, also to websites.
  log.transports.ipc.level = false;
  log.hooks.push(limitLines());
  Object.assign(console, log.functions);
}
