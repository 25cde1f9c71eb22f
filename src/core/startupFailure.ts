import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { app, dialog } from 'electron';
import { lifecycle } from '../util/lifecycle.ts';
import { HEADLESS } from '../util/runMode.ts';

/** An error that ends the start-up: the user sees it, then the application quits. */
export class StartupFailure extends Error {
  readonly title: string;
  /** The text for the log. */
  readonly logLine: string;

  constructor(title: string, text: string, logLine = `ERROR: ${text}`) {
    super(text);
    this.title = title;
    this.logLine = logLine;
  }
}

/** Turns any other error of the start-up into a failure that the user sees. */
export function startupFailed(error: unknown): StartupFailure {
  const { message } = error as Error;
  return new StartupFailure('Startup failed', message, `Startup failed: ${message}`);
}

/** Shows the failure and quits with exit code 1. */
export function reportAndQuit(failure: StartupFailure): void {
  // The quit itself has caused the failure.
  if (lifecycle.isQuitting) return;
  lifecycle.hasFailed = true;
  report(failure);
  app.quit();
}

function report({ title, message, logLine }: StartupFailure): void {
  console.error(logLine);
  if (!HEADLESS) dialog.showErrorBox(title, message);
}

/** Exits with an error box if the folder can't be written. Without user data neither settings nor pages work. */
export function requireWritableFolder(folder: string): void {
  // Named after the process, as a virus scanner may still hold the file of an earlier start.
  const probe = join(folder, `.probe-${process.pid}`);
  let refusal: unknown;
  try {
    mkdirSync(folder, { recursive: true });
    writeFileSync(probe, 'Can this folder be written?');
  } catch (error) {
    refusal = error;
  }
  try {
    // On a full disk the file may exist without its text.
    rmSync(probe, { force: true });
  } catch {
    // A virus scanner holds the file. It is small enough to stay.
  }
  if (!refusal) return;
  const text = `The folder for user data can't be written:\n${folder}\n\n${(refusal as Error).message}`;
  report(new StartupFailure('Startup failed', text));
  process.exit(1);
}
