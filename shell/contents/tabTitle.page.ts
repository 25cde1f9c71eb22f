/** Keeps a title on the document, whatever the page itself gives it, until that is given back. */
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
    giveTitleBack() {
      observer.disconnect();
      document.title = own;
      if (own === '') document.querySelector('title')?.remove();
    },
  });
}
