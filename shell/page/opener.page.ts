/** Asks the shell before a page opens a window, since a refused one must give null at once. */
function guardOpener(secret: string): void {
  const ask = window.prompt.bind(window);
  const resolve = (url: string | undefined) => {
    if (!url) return 'about:blank';
    return URL.canParse(url, document.baseURI) ? new URL(url, document.baseURI).href : url;
  };
  window.open = new Proxy(window.open, {
    apply(open, self, args: unknown[]) {
      const [url, name = '', features = ''] = args.map((arg) =>
        arg === undefined ? arg : `${arg}`,
      );
      const question = JSON.stringify({ open: resolve(url), name, features });
      return ask(secret + question) === 'yes' ? Reflect.apply(open, self, args) : null;
    },
  });
}
