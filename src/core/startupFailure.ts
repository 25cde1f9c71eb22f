import { app, dialog } from 'electron';
import { HEADLESS } from '../util/runMode.ts';
import { lifecycle } from './lifecycle.ts';

/** Ends the start-up: the user is told why, then the application quits. */
export class StartupFailure extends Error {
  readonly title: string;
  /** What the log says where there is no display. */
  readonly logLine: string;

  constructor(title: string, text: string, logLine = `ERROR: ${text}`) {
    super(text);
    this.title = title;
    this.logLine = logLine;
  }
}

/** The server didn't start, or something happened that nobody foresaw. */
export function startupFailed(error: unknown): StartupFailure {
  const { message } = error as Error;
  return new StartupFailure('Startup failed', message, `Startup failed: ${message}`);
}

export function reportAndQuit({ title, message, logLine }: StartupFailure): void {
  // A quit that began meanwhile has caused the failure itself.
  if (lifecycle.isQuitting) return;
  if (HEADLESS) console.error(logLine);
  else dialog.showErrorBox(title, message);
  app.quit();
}
