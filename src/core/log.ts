import { session } from 'electron';
import log from 'electron-log/main.js';

/** Sends all that the main process prints to the application's log file too. */
export function writeLogFile(): void {
  // Pages of the built-in browser, whose sessions come later, must not carry the log's page script.
  const options = { getSessions: () => [session.defaultSession], includeFutureSession: false };
  log.initialize(options);
  Object.assign(console, log.functions);
}
