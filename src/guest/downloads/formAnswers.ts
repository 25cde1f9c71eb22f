/**
 * The engine doesn't tell whether a download answers a form. Such a file can't be fetched again: its address
 * alone brings another one, and the form sent twice could order twice.
 */
import type { Session } from 'electron';
import { dropOldest } from '../../util/dropOldest.ts';
import { addGuestResponseHeaderStep } from '../session/responseHeaders.ts';

/** Addresses of form answers that are remembered for each session. Pages can make each one 2 MB long. */
const MAX_REMEMBERED = 16;

/** For each session, the addresses whose last response answered a form. */
const formAnswers = new WeakMap<Session, Set<string>>();

export function watchFormAnswers(session: Session): void {
  const urls = new Set<string>();
  formAnswers.set(session, urls);
  addGuestResponseHeaderStep(session, {
    notice({ url, method, resourceType }) {
      urls.delete(withoutFragment(url));
      if (method === 'GET' || !/^(main|sub)Frame$/.test(resourceType)) return;
      urls.add(withoutFragment(url));
      dropOldest(urls, MAX_REMEMBERED);
    },
  });
}

/** Whether a download that begins now answers a form. */
export const answersForm = (session: Session, url: string): boolean =>
  formAnswers.get(session)?.has(withoutFragment(url)) ?? false;

const withoutFragment = (url: string) => url.split('#', 1)[0] ?? '';
