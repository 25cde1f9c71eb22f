import type { Page } from '../page/page.ts';
import { nativeTheme } from '../system/dialog.ts';

/** Shows a page the theme that the application has. Chromium's own is light. */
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
  page.once('closed', () => nativeTheme.off('updated', apply));
}
