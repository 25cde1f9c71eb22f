import type { WebContents } from 'electron';
import { atMostIn } from '../util/perSecond.ts';

/** How often something may come up before the user for which a page needs no click of theirs. */
export const unaskedLimit = () => atMostIn(60_000, 10);

/** The same for many pages, each by itself. */
export function unaskedLimitOfPages(): (page: WebContents) => boolean {
  const limits = new WeakMap<WebContents, () => boolean>();
  return (page) => {
    const mayCome = limits.get(page) ?? unaskedLimit();
    limits.set(page, mayCome);
    return mayCome();
  };
}
