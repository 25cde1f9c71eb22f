/**
 * Tells which downloads are the response to a submitted form, as the engine doesn't. Such a file can't be downloaded
 * again: a plain request for its address gets something else, and submitting the form again could order twice.
 */
import type { Session } from 'electron';
import { dropOldest } from '../../util/dropOldest.ts';
import { addGuestResponseHeaderStep } from '../session/responseHeaders.ts';

/** Addresses of form responses that are remembered for each session. Pages can make each one 2 MB long. */
const MAX_REMEMBERED = 16;

/** For each session, the addresses whose last request submitted a form. */
const formResponses = new WeakMap<Session, Set<string>>();

export function watchFormResponses(session: Session): void {
  const urls = new Set<string>();
  formResponses.set(session, urls);
  addGuestResponseHeaderStep(session, {
    notice({ url, method, resourceType }) {
      urls.delete(withoutFragment(url));
      if (method === 'GET' || !/^(main|sub)Frame$/.test(resourceType)) return;
      urls.add(withoutFragment(url));
      dropOldest(urls, MAX_REMEMBERED);
    },
  });
}

/** Whether a download that begins now is the response to a submitted form. */
export const isFormResponse = (session: Session, url: string): boolean =>
  formResponses.get(session)?.has(withoutFragment(url)) ?? false;

const withoutFragment = (url: string) => url.split('#', 1)[0] ?? '';
