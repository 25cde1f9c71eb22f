import type { Session, WebContents } from 'electron';
import { interruptionLimitOf } from './interruptions.ts';

/** The download limit of each Hub page. Guests may share its session, and have rules of their own. */
const limits = new WeakMap<WebContents, () => boolean>();
const judged = new WeakSet<Session>();

/** Keeps a Hub page from flooding the user: for each download the engine asks them for a place. */
export function limitDownloads(hubPage: WebContents): void {
  const { session } = hubPage;
  limits.set(hubPage, interruptionLimitOf(hubPage));
  if (judged.has(session)) return;
  judged.add(session);
  session.on('will-download', (event, _item, page) => {
    const mayDownload = limits.get(page);
    if (mayDownload?.() === false) event.preventDefault();
  });
}
