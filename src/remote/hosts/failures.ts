import type { BaseWindow } from 'electron';
import { unexpected } from '../../util/unexpected.ts';
import { RemoteError, toRemoteError } from '../errors/remoteError.ts';
import { sanitizeRemoteText } from '../errors/sanitizeRemoteText.ts';
import type { RemoteQuestions } from '../questions/remoteQuestions.ts';
import { errorSheet } from '../questions/sheets.ts';
import type { HostEntry } from './hostEntry.ts';

/** Whether the application itself has ended the connect, so that no error is shown. A cancel by the user is shown. */
export const isTeardown = ({ code, userCancelled }: RemoteError) =>
  code === 'CANCELLED' && !userCancelled;

export function logError({ label }: Pick<HostEntry, 'label'>, title: string, failure: unknown) {
  if (!(failure instanceof RemoteError)) unexpected(failure);
  const { code, message } = toRemoteError(failure);
  console.error(`[SSH] ${label}: ${title}: ${code} ${sanitizeRemoteText(message)}`);
}

/** Logs a failure and shows it in a message box, unless the window shows one already. */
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
