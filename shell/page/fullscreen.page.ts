/** Tells the shell before an element enters fullscreen, so that the page can keep its size. */
function announceFullscreen(ask: (question: object) => unknown): void {
  const { apply } = Reflect;
  Element.prototype.requestFullscreen = new Proxy(Element.prototype.requestFullscreen, {
    apply(request, element, args) {
      ask({ ask: 'fullscreen' });
      return apply(request, element, args);
    },
  });
  // The older names call the function above too, and so any guard that the application has put before it.
  const older = {
    value(this: Element) {
      this.requestFullscreen().catch(() => {});
    },
  };
  for (const name of ['webkitRequestFullscreen', 'webkitRequestFullScreen']) {
    Object.defineProperty(Element.prototype, name, older);
  }
  for (const name of ['webkitEnterFullscreen', 'webkitEnterFullScreen']) {
    Object.defineProperty(HTMLVideoElement.prototype, name, older);
  }
}
