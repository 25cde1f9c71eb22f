/*
 * Mirrors the dark or light choice of `nativeTheme` in a page's `prefers-color-scheme` until the
 * page closes.
 */
import type { Page } from '../page/page.ts';
import { nativeTheme } from '../system/nativeTheme.ts';

/** Gives a page the application's theme. By default Chromium's is light. */
export function followTheme(page: Page): void {
  const apply = () => {
    const value = nativeTheme.shouldUseDarkColors ? 'dark' : 'light';
    page.post('Emulation.setEmulatedMedia', {
      features: [{ name: 'prefers-color-scheme', value }],
    });
  };
  const applyIfDark = () => nativeTheme.shouldUseDarkColors && apply();
  applyIfDark();
  page.on('overrides-lost', applyIfDark);
  nativeTheme.on('updated', apply);
  // `nativeTheme` outlives the page, and its listener would keep the closed page in memory.
  page.once('closed', () => nativeTheme.off('updated', apply));
}
