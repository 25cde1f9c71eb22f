import { session } from 'electron';
import log from 'electron-log/main.js';
import { redactUrlsIn } from '../languageServer/redaction.ts';
import { atMostPerSecond } from '../util/rateLimits.ts';

/** Keeps one-time tokens out of the warnings in which the shell names each page that failed to load. */
export function redactWarnings(): void {
  // Before Node's own listener, which prints them.
  process.prependListener('warning', (warning) => {
    warning.message = redactUrlsIn(warning.message);
    warning.stack = redactUrlsIn(warning.stack ?? '');
  });
}

/** Pages, hosts and servers can all make us log. Each line is written before anything else goes on. */
const MAX_LINES_PER_SECOND = 200;
/** More than the longest trace of a crash. */
const MAX_TEXT = 200_000;

type Hook = (typeof log.hooks)[number];
type Line = ReturnType<Hook>;

/** Keeps a flood of lines from filling the file and from holding up the application. */
export function limitLines(): Hook {
  const mayLog = atMostPerSecond(MAX_LINES_PER_SECOND);
  let current: Line = false;
  let heard: Line = false;
  let isFlooded = false;
  return (message) => {
    // Asked once for the file, and once for the terminal.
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
  // It begins with the message, which can be a page's own.
  const text = part instanceof Error ? part.stack : part;
  return typeof text === 'string' && text.length > MAX_TEXT ? text.slice(0, MAX_TEXT) : part;
}

/** Sends all that the main process prints to the application's log file too. */
export function writeLogFile(): void {
  // Pages of the built-in browser, whose sessions come later, must not carry the log's page script.
  const options = { getSessions: () => [session.defaultSession], includeFutureSession: false };
  log.initialize(options);
  // Every page would get each line, those of strangers included.
  log.transports.ipc.level = false;
  log.hooks.push(limitLines());
  Object.assign(console, log.functions);
}
