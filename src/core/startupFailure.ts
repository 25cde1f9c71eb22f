import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { app, dialog } from 'electron';
import { lifecycle } from '../util/lifecycle.ts';
import { HEADLESS } from '../util/runMode.ts';

/** Ends the start-up: the user is told why, then the application quits. */
export class StartupFailure extends Error {
  readonly title: string;
  /** What the log says. */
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

export function reportAndQuit(failure: StartupFailure): void {
  // A quit that began meanwhile has caused the failure itself.
  if (lifecycle.isQuitting) return;
  lifecycle.hasFailed = true;
  report(failure);
  app.quit();
}

function report({ title, message, logLine }: StartupFailure): void {
  console.error(logLine);
  if (!HEADLESS) dialog.showErrorBox(title, message);
}

/** Ends the process at once, and says why, where nothing could be kept: no lock, no setting, no page. */
export function requireWritableFolder(folder: string): void {
  // Of another start's a virus scanner may still hold the file.
  const probe = join(folder, `.probe-${process.pid}`);
  let refusal: unknown;
  try {
    mkdirSync(folder, { recursive: true });
    writeFileSync(probe, 'Can this folder be written?');
  } catch (error) {
    refusal = error;
  }
  try {
    // A full disk takes the name of a file, if not its text.
    rmSync(probe, { force: true });
  } catch {
    // The scanner has this one, too. It is small enough to stay.
  }
  if (!refusal) return;
  const text = `The folder for user data can't be written:\n${folder}\n\n${(refusal as Error).message}`;
  report(new StartupFailure('Startup failed', text));
  process.exit(1);
}
