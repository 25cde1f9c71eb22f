/** The pages behind and ahead of a tab, which an evicted one gets back. */
import type { WebContents } from 'electron';
import type { WcvTabHistory } from './tab.ts';

export type HistoryRestoration =
  | 'restored'
  /** The pages are back, but the current one must be loaded anew: the engine has no copy of it. */
  | 'cache-miss'
  | 'not-restored';

export function captureHistory(_guest: WebContents): WcvTabHistory | undefined {
  return undefined;
}

/** Drops what a tab may not load. Nothing remains without the current page. */
export function filterRestorableHistory(_history?: WcvTabHistory): WcvTabHistory | undefined {
  return undefined;
}

export async function restoreHistory(
  _guest: WebContents,
  _history?: WcvTabHistory,
): Promise<HistoryRestoration> {
  return 'not-restored';
}
