/** A session has one hook for the headers of its requests: all who change them join here. */
import type { OnBeforeSendHeadersListenerDetails, Session } from 'electron';
import { unexpected } from '../../util/unexpected.ts';

export type RequestHeaders = Record<string, string>;

/** Must answer at once and may change the headers it is given. */
export type RequestHeaderRewriter = (
  details: OnBeforeSendHeadersListenerDetails,
  headers: RequestHeaders,
) => RequestHeaders;

const rewritersOf = new WeakMap<Session, RequestHeaderRewriter[]>();

/** Rewriters run in the order in which they came. One that throws is passed over. */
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
