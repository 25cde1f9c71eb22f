/** Keeps a title on the document, even if the page changes it, until `restoreTitle` is called. */
function holdTitle(_ask: unknown, held: string): void {
  if (self !== top) return;
  let own = '';
  const hold = () => {
    if (document.title === held) return;
    own = document.title;
    document.title = held;
  };
  const observer = new MutationObserver(hold);
  observer.observe(document, { subtree: true, childList: true, characterData: true });
  hold();
  Object.assign(globalThis, {
    restoreTitle() {
      observer.disconnect();
      document.title = own;
      if (own === '') document.querySelector('title')?.remove();
    },
  });
}
