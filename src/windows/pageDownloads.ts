import type { Session } from 'electron';
import { unaskedLimitOfPages } from './unasked.ts';

const limited = new WeakSet<Session>();

/** Keeps the pages of a session from flooding the user: for each download the engine asks for a place. */
export function limitDownloads(session: Session): void {
  if (limited.has(session)) return;
  limited.add(session);
  const mayDownload = unaskedLimitOfPages();
  session.on('will-download', (event, _item, page) => {
    if (page && !mayDownload(page)) event.preventDefault();
  });
}
