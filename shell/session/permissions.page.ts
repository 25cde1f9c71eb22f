/** Asks the application before a page uses a function that needs a permission, and for the choice of a device. */
function guardPermissions(ask: (question: object) => unknown): void {
  type Call = (...args: never[]) => unknown;
  type RequestedPermission = { permission: string; mediaTypes?: string[] };
  const RETRY_MS = 50;
  const pause = () => new Promise((resolve) => setTimeout(resolve, RETRY_MS));

  /** Asks the shell, and waits for a late answer without blocking the page. */
  const askAndWait = async (question: object) => {
    let answer = ask(question);
    // A number is the id of an answer that isn't ready. The shell is asked for it every 50 ms, and
    // since it may reply with a number again, the latest one is passed on. Any other value, also
    // null, ends the wait.
    while (typeof answer === 'number') {
      await pause();
      answer = ask({ ask: 'late-answer', id: answer });
    }
    return answer;
  };
  const isAllowed = async (wish: RequestedPermission) =>
    (await askAndWait({ ask: 'permission', ...wish })) === true;
  // Doesn't wait, so a number would count as refused here. The shell answers this question with a
  // boolean at once.
  const isGranted = (permission: string, mediaType?: string) =>
    ask({ ask: 'permission-check', permission, mediaType }) === true;
  const denied = () => new DOMException('Permission denied', 'NotAllowedError');

  // Replaces a function of a prototype or constructor, so that a call first asks and then runs
  // either the real function or `refuse`. The handler is async, so what `refuse` throws reaches
  // the page as a rejected promise, and what it returns as a resolved one.
  const guard = (
    owner: object | undefined,
    name: string,
    permissionOf: (...args: never[]) => RequestedPermission,
    refuse: (self: unknown, ...args: never[]) => unknown = () => {
      throw denied();
    },
  ) => {
    const members = owner as Record<string, Call> | undefined;
    // A page may lack an interface, for example the clipboard in an insecure context. Then there
    // is nothing to guard.
    if (!members?.[name]) return;
    members[name] = new Proxy(members[name], {
      apply: async (call, self, args: never[]) =>
        (await isAllowed(permissionOf(...args)))
          ? Reflect.apply(call, self, args)
          : refuse(self, ...args),
    });
  };
  const plain = (permission: string) => () => ({ permission });

  // Pages may listen for the event instead of the promise, so a refusal gives both. The event
  // bubbles from the element to handlers on the document.
  guard(Element.prototype, 'requestFullscreen', plain('fullscreen'), (element) => {
    (element as Element).dispatchEvent(new Event('fullscreenerror', { bubbles: true }));
    throw new TypeError('Permissions check failed');
  });
  guard(Element.prototype, 'requestPointerLock', plain('pointerLock'), () => {
    document.dispatchEvent(new Event('pointerlockerror'));
    throw denied();
  });
  const { keyboard } = navigator as { keyboard?: object };
  guard(keyboard && Object.getPrototypeOf(keyboard), 'lock', plain('keyboardLock'));
  // As in Electron, capturing a tab or a screen has a permission of its own.
  const isCapture = (asked: object = {}) => JSON.stringify(asked).includes('"chromeMediaSource"');
  // For `{ audio: true, video: false }` this asks for "media" with `['audio']`. A constraint
  // nested at any depth, such as `video.mandatory.chromeMediaSource`, turns it into
  // "display-capture".
  guard(window.MediaDevices?.prototype, 'getUserMedia', (asked?: MediaStreamConstraints) => ({
    permission: isCapture(asked) ? 'display-capture' : 'media',
    mediaTypes: (['audio', 'video'] as const).filter((type) => asked?.[type]),
  }));
  guard(window.Clipboard?.prototype, 'read', plain('clipboard-read'));
  guard(window.Clipboard?.prototype, 'readText', plain('clipboard-read'));
  guard(window.Clipboard?.prototype, 'write', plain('clipboard-sanitized-write'));
  guard(window.Clipboard?.prototype, 'writeText', plain('clipboard-sanitized-write'));
  // This function reports through callbacks, so a refusal calls `fail` with code 1, and nothing
  // happens if the page gave none.
  guard(
    window.Geolocation?.prototype,
    'getCurrentPosition',
    plain('geolocation'),
    (_self, _done: unknown, fail?: (error: object) => void) =>
      fail?.({ code: 1, message: 'User denied Geolocation', PERMISSION_DENIED: 1 }),
  );
  guard(window.Notification, 'requestPermission', plain('notifications'), () => 'denied');

  /** Names of permissions for Electron's check. Pages must ask it, since Chromium has granted everything. */
  const checkNames: Record<string, [permission: string, mediaType?: string]> = {
    camera: ['media', 'video'],
    microphone: ['media', 'audio'],
    'clipboard-write': ['clipboard-sanitized-write'],
  };
  if (window.Permissions) {
    Permissions.prototype.query = new Proxy(Permissions.prototype.query, {
      async apply(query, self, args: [PermissionDescriptor]) {
        const status: PermissionStatus = await Reflect.apply(query, self, args);
        const [{ name }] = args;
        // "microphone" becomes a check of "media" with "audio", while "geolocation" isn't in the
        // table and is checked under its own name.
        const held = isGranted(...(checkNames[name] ?? [name]));
        // An own property hides the getter of the prototype, which would tell of Chromium's grant.
        return Object.defineProperty(status, 'state', { value: held ? 'granted' : 'denied' });
      },
    });
  }

  // The protocol can't answer these pickers. Without them pages use plain inputs and downloads.
  for (const name of ['showOpenFilePicker', 'showSaveFilePicker', 'showDirectoryPicker']) {
    Reflect.deleteProperty(window, name);
  }

  /** Lets the application choose among several passkeys. Chromium would take the first one. */
  const { CredentialsContainer } = window;
  if (CredentialsContainer) {
    CredentialsContainer.prototype.get = new Proxy(CredentialsContainer.prototype.get, {
      async apply(get, self, args: [CredentialRequestOptions | undefined]) {
        const [options] = args;
        const { publicKey, mediation } = options ?? {};
        // Goes straight to Chromium if the request is for no passkey, already names credentials,
        // or is conditional. An empty `allowCredentials` has length 0, and so still asks.
        if (!publicKey || publicKey.allowCredentials?.length || mediation === 'conditional') {
          return Reflect.apply(get, self, args);
        }
        const { rpId = location.hostname } = publicKey;
        const chosen = (await askAndWait({ ask: 'passkey', rpId })) as { id?: string } | null;
        // Null cancels, an object without an id leaves the request as it was, and an id limits a
        // copy of the options to that one passkey.
        if (!chosen) throw new DOMException('The request was cancelled.', 'NotAllowedError');
        if (!chosen.id) return Reflect.apply(get, self, args);
        const id = Uint8Array.fromBase64(chosen.id);
        const allowCredentials = [{ type: 'public-key' as const, id }];
        return Reflect.apply(get, self, [
          { ...options, publicKey: { ...publicKey, allowCredentials } },
        ]);
      },
    });
  }

  /**
   * Lets the application choose among simulated devices. Chromium's own choosers can't be answered over the protocol.
   */
  const choosers = {
    hid: 'requestDevice',
    usb: 'requestDevice',
    serial: 'requestPort',
    bluetooth: 'requestDevice',
  };
  for (const [kind, name] of Object.entries(choosers)) {
    const owner = (navigator as unknown as Record<string, object | undefined>)[kind];
    if (!owner) continue;
    const members: Record<string, Call> = Object.getPrototypeOf(owner);
    members[name] = new Proxy(members[name] as Call, {
      async apply() {
        const device = await askAndWait({ ask: 'device', kind });
        // A HID request resolves with a list, which is empty if nothing was chosen. The other
        // kinds resolve with one device and reject without it.
        if (kind === 'hid') return device ? [device] : [];
        if (device) return device;
        throw new DOMException('No device selected.', 'NotFoundError');
      },
    });
  }
}
