import type { Session, WebContents } from 'electron';
import { interruptionLimitOf } from './interruptions.ts';

/** The download limit of each Hub page. Guests in the same session aren't in it, as they have their own rules. */
const limits = new WeakMap<WebContents, () => boolean>();
/** Browsing sessions whose downloads are watched. */
const watched = new WeakSet<Session>();

/** Limits a Hub page's downloads, since each one shows the user a dialog. */
export function limitDownloads(hubPage: WebContents): void {
  const { session } = hubPage;
  limits.set(hubPage, interruptionLimitOf(hubPage));
  if (watched.has(session)) return;
  watched.add(session);
  session.on('will-download', (event, _item, page) => {
    const mayDownload = limits.get(page);
    if (mayDownload?.() === false) event.preventDefault();
  });
}
