/**
 * The shell's own eyes in every frame, in a world that the page can't reach. `ask` waits for an
 * answer, `binding` takes what needs none.
 */
function watchPage(ask: (question: object) => unknown, binding: string): void {
  const globals = globalThis as unknown as Record<string, (message: string) => void>;
  const report = globals[binding] as (message: string) => void;

  // The protocol announces neither titles nor changes of them.
  if (self === top) {
    let title = '';
    const tell = () => {
      if (document.title === title) return;
      title = document.title;
      report(JSON.stringify({ title }));
    };
    const watched = { subtree: true, childList: true, characterData: true };
    new MutationObserver(tell).observe(document, watched);
    document.addEventListener('DOMContentLoaded', tell);
  }

  // Addresses without a request (mailto:, data:, unknown schemes) can be held back nowhere else.
  navigation.addEventListener('navigate', (event) => {
    const { url, sameDocument } = event.destination;
    if (sameDocument || !event.cancelable || /^(https?|about):/.test(url)) return;
    if (ask({ ask: 'navigate', url }) === false) event.preventDefault();
  });
}
