/**
 * Reports changes of a page to the shell, from an isolated world in every frame. `ask` waits for an answer, `binding`
 * names the function for messages without one.
 */
function watchPage(ask: (question: object) => unknown, binding: string): void {
  const globals = globalThis as unknown as Record<string, (message: string) => void>;
  const report = globals[binding] as (message: string) => void;

  // The protocol has no events for the title and the icons.
  if (self === top) {
    let title = '';
    const tell = () => {
      // Chromium's own limit.
      const kept = document.title.slice(0, 4096);
      if (kept === title) return;
      title = kept;
      report(JSON.stringify({ title }));
    };
    const watched = { subtree: true, childList: true, characterData: true };
    new MutationObserver(tell).observe(document, watched);
    document.addEventListener('DOMContentLoaded', tell);

    let icons = '';
    const tellIcons = () => {
      if (document.readyState !== 'complete') return;
      const links = document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i]');
      const declared = [...links].map(({ href }) => href).filter(Boolean);
      const usual = location.protocol.startsWith('http') ? [`${location.origin}/favicon.ico`] : [];
      const message = JSON.stringify({ icons: declared.length > 0 ? declared : usual });
      if (message === icons) return;
      icons = message;
      report(message);
    };
    const tellFullscreen = () =>
      report(JSON.stringify({ isFullscreen: document.fullscreenElement !== null }));
    for (const event of ['fullscreenchange', 'fullscreenerror']) {
      document.addEventListener(event, tellFullscreen);
    }

    document.addEventListener('scrollend', ({ target }) => {
      if (target === document) report(JSON.stringify({ scroll: [scrollX, scrollY] }));
    });

    const changes = { subtree: true, childList: true, attributeFilter: ['href', 'rel'] };
    new MutationObserver(tellIcons).observe(document, changes);
    addEventListener('load', tellIcons);
  }

  // Navigations without a network request (mailto:, data:, unknown schemes) can only be stopped here.
  navigation.addEventListener('navigate', (event) => {
    const { url, sameDocument } = event.destination;
    const isDownload = event.downloadRequest !== null;
    if (sameDocument || isDownload || !event.cancelable || /^(https?|about):/.test(url)) return;
    if (ask({ ask: 'navigate', url }) === false) event.preventDefault();
  });
}
