/**
 * Asks the shell before a page opens a window, as `window.open` must return null at once if the window is refused.
 */
function guardOpener(ask: (question: object) => unknown): void {
  const { apply } = Reflect;
  const resolve = (url: string | undefined) => {
    if (!url) return 'about:blank';
    return URL.canParse(url, document.baseURI) ? new URL(url, document.baseURI).href : url;
  };
  window.open = new Proxy(window.open, {
    apply(open, self, args: unknown[]) {
      const [url, frameName = '', features = ''] = args.map((arg) =>
        arg === undefined ? arg : `${arg}`,
      );
      const question = { ask: 'open', url: resolve(url), frameName, features };
      if (ask(question) === false) return null;
      // Chromium would otherwise open a tab in the page's own window, and hide the page.
      const shown = features.includes('popup') ? features : `popup,${features}`;
      return apply(open, self, [url, frameName, shown]);
    },
  });
}
