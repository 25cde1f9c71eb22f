import type { WebContents } from 'electron';
import { atMostIn } from '../util/perSecond.ts';

/** How often something may come up before the user for which a page needs no click of theirs. */
export const unaskedLimit = () => atMostIn(60_000, 10);

/** The same for many pages, each by itself. */
export const unaskedLimitOfPages = () => forEachPage(unaskedLimit);

/** Gives every page a limit of its own. */
export function forEachPage(newLimit: () => () => boolean): (page: WebContents) => boolean {
  const limits = new WeakMap<WebContents, () => boolean>();
  return (page) => {
    const isWithin = limits.get(page) ?? newLimit();
    limits.set(page, isWithin);
    return isWithin();
  };
}
