/** Tells the shell before an element fills the screen, so that the page can keep its size. */
function announceFullscreen(ask: (question: object) => unknown): void {
  const { apply } = Reflect;
  Element.prototype.requestFullscreen = new Proxy(Element.prototype.requestFullscreen, {
    apply(request, element, args) {
      ask({ ask: 'fullscreen' });
      return apply(request, element, args);
    },
  });
}
