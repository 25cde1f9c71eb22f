import { session } from 'electron';
import log from 'electron-log/main.js';
import { redactUrlsIn } from '../languageServer/redaction.ts';

/** Keeps one-time tokens out of the warnings in which the shell names each page that failed to load. */
export function redactWarnings(): void {
  // Before Node's own listener, which prints them.
  process.prependListener('warning', (warning) => {
    warning.message = redactUrlsIn(warning.message);
    warning.stack = redactUrlsIn(warning.stack ?? '');
  });
}

/** Sends all that the main process prints to the application's log file too. */
export function writeLogFile(): void {
  // Pages of the built-in browser, whose sessions come later, must not carry the log's page script.
  const options = { getSessions: () => [session.defaultSession], includeFutureSession: false };
  log.initialize(options);
  // Every page would get each line, those of strangers included.
  log.transports.ipc.level = false;
  Object.assign(console, log.functions);
}
