/** Electron keeps one `onBeforeSendHeaders` listener per session: all modules that change headers share this. */
import type { OnBeforeSendHeadersListenerDetails, Session } from 'electron';
import { unexpected } from '../../util/unexpected.ts';

export type RequestHeaders = Record<string, string>;

/** Returns the headers to send, synchronously. It may change the ones that it gets. */
type RequestHeaderRewriter = (
  details: OnBeforeSendHeadersListenerDetails,
  headers: RequestHeaders,
) => RequestHeaders;

const rewritersOf = new WeakMap<Session, RequestHeaderRewriter[]>();

/** Rewriters run in the order in which they were added. One that throws is skipped. */
export function addGuestRequestHeaderRewriter(
  session: Session,
  rewriter: RequestHeaderRewriter,
): void {
  const known = rewritersOf.get(session);
  if (known) return void known.push(rewriter);
  const rewriters = [rewriter];
  rewritersOf.set(session, rewriters);
  session.webRequest.onBeforeSendHeaders((details, answer) => {
    let headers = details.requestHeaders;
    for (const rewrite of rewriters) {
      try {
        headers = rewrite(details, headers);
      } catch (error) {
        unexpected(error);
      }
    }
    // A request without an answer stalls for ever.
    answer({ requestHeaders: headers });
  });
}
