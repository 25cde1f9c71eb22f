/**
 * Fails requests of a page or a worker whose body is too large. Chromium writes the body into the request's event, and
 * crashes if that grows too long. Forms have no limit: to tell a script's files from those on a disk, which aren't in the
 * event, would take another `File` in all pages.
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
  self.Request.prototype.constructor = self.Request;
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
}
