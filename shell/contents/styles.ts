import { randomUUID } from 'node:crypto';
import type { Page } from '../page/page.ts';

/** Style sheets that the application adds to a page's current document. */
export class PageStyles {
  #page: Page;
  #sheets = new Map<string, string>();

  constructor(page: Page) {
    this.#page = page;
    page.navigations.on('committed', ({ isMainFrame }) => {
      if (isMainFrame) this.#sheets.clear();
    });
  }

  async insert(css: string, { cssOrigin = 'author' }: Electron.InsertCSSOptions = {}) {
    const page = this.#page;
    await Promise.all([page.send('DOM.enable', {}), page.send('CSS.enable')]);
    const frameId = page.targetId as string;
    const { styleSheetId } = await page.send('CSS.createStyleSheet', { frameId, force: true });
    // User styles have less weight than the page's, but more if they are important. A layer has the same effect.
    const text = cssOrigin === 'user' ? `@layer{${css}}` : css;
    await page.send('CSS.setStyleSheetText', { styleSheetId, text });
    const key = randomUUID();
    this.#sheets.set(key, styleSheetId);
    return key;
  }

  async remove(key: string): Promise<void> {
    const styleSheetId = this.#sheets.get(key);
    if (!styleSheetId) return;
    this.#sheets.delete(key);
    await this.#page.send('CSS.setStyleSheetText', { styleSheetId, text: '' });
  }
}
