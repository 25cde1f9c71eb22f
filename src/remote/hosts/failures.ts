import type { BaseWindow } from 'electron';
import { unexpected } from '../../util/unexpected.ts';
import { RemoteError, toRemoteError } from '../errors/remoteError.ts';
import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';
import type { RemoteQuestions } from '../questions/remoteQuestions.ts';
import { errorSheet } from '../questions/sheets.ts';
import type { HostEntry } from './hostEntry.ts';

/** Whether the application itself has ended it, so that nobody needs to be told. A user's Cancel is told. */
export const isTeardown = ({ code, userCancelled }: RemoteError) =>
  code === 'CANCELLED' && !userCancelled;

export function logError({ label }: Pick<HostEntry, 'label'>, title: string, failure: unknown) {
  if (!(failure instanceof RemoteError)) unexpected(failure);
  const { code, message } = toRemoteError(failure);
  console.error(`[SSH] ${label}: ${title}: ${code} ${sanitizeRemoteText(message)}`);
}

/** Tells of a failure in a window, which may show one at a time. */
export function reportError(
  questions: RemoteQuestions,
  window: BaseWindow,
  host: Pick<HostEntry, 'label'>,
  title: Parameters<typeof errorSheet>[0],
  failure: unknown,
): void {
  const error = toRemoteError(failure);
  if (error.code === 'CANCELLED') return;
  logError(host, title, failure);
  void questions.showSheet(window, errorSheet(title, host.label, error));
}
