/**
 * Fails requests of a page or a worker whose body is too large. Chromium writes the body into the request's event, and
 * crashes if that grows too long.
 */
function limitBodies(): void {
  const MAX_BODY_BYTES = 128 * 1024 * 1024;
  const sizeOf = (body: unknown): number => {
    if (body instanceof FormData)
      return [...body.values()].reduce((sum, part) => sum + sizeOf(part), 0);
    const { size, byteLength, length } = Object(body);
    return size ?? byteLength ?? length ?? 0;
  };

  self.Request = new Proxy(self.Request, {
    construct(request, args: ConstructorParameters<typeof Request>, made) {
      if (sizeOf(args[1]?.body) > MAX_BODY_BYTES) throw new TypeError('Failed to fetch');
      return Reflect.construct(request, args, made);
    },
  });
  self.fetch = new Proxy(self.fetch, {
    apply: async (call, self, args: Parameters<typeof fetch>) => {
      if (sizeOf(args[1]?.body) > MAX_BODY_BYTES) throw new TypeError('Failed to fetch');
      return Reflect.apply(call, self, args);
    },
  });
  // Service workers have none.
  if (self.XMLHttpRequest) {
    XMLHttpRequest.prototype.send = new Proxy(XMLHttpRequest.prototype.send, {
      apply(call, self, args: [body?: unknown]) {
        if (sizeOf(args[0]) > MAX_BODY_BYTES)
          throw new DOMException('Failed to load', 'NetworkError');
        return Reflect.apply(call, self, args);
      },
    });
  }
  if (!self.document) return;

  /**
   * Files that the page's scripts have made. Only these are written into a form's event, files from a disk aren't.
   * Not limited are files that a worker has made, and forms in shadow trees, whose events don't reach the window.
   */
  const scripted = new WeakSet<File>();
  self.File = new Proxy(self.File, {
    construct(file, args, made) {
      const created = Reflect.construct(file, args, made);
      scripted.add(created);
      return created;
    },
  });
  const isTooLarge = (form: HTMLFormElement) => {
    const files = [...form].flatMap((field) => [...((field as HTMLInputElement).files ?? [])]);
    const written = files.filter((file) => scripted.has(file));
    if (written.reduce((sum, { size }) => sum + size, 0) <= MAX_BODY_BYTES) return false;
    console.error('Form submission canceled because its files are too large');
    return true;
  };
  addEventListener('submit', (event) => {
    if (!event.isTrusted || event.defaultPrevented) return;
    if (isTooLarge(event.target as HTMLFormElement)) event.preventDefault();
  });
  HTMLFormElement.prototype.submit = new Proxy(HTMLFormElement.prototype.submit, {
    apply(submit, form: HTMLFormElement, args) {
      if (!isTooLarge(form)) Reflect.apply(submit, form, args);
    },
  });
}
