interface TabCapture {
  chromeMediaSource?: string;
  chromeMediaSourceId?: string;
  maxWidth?: number;
  maxHeight?: number;
  maxFrameRate?: number;
}

/**
 * Lets `getUserMedia` capture a tab by an id from the application, as in Electron. Chromium allows that to its own
 * extensions only, but lets any page capture the tab that has a certain title.
 */
function captureTabs(ask: (question: object) => unknown): void {
  const devices = window.MediaDevices?.prototype;
  if (!devices) return;
  const { getDisplayMedia } = devices;
  let last: Promise<unknown> = Promise.resolve();

  const capture = async (self: MediaDevices, wanted: TabCapture) => {
    const { chromeMediaSourceId: id, maxWidth, maxHeight, maxFrameRate } = wanted;
    if (ask({ ask: 'capture-begins', id }) !== true) {
      throw new DOMException('Error starting tab capture', 'AbortError');
    }
    const video = {
      ...(maxWidth && { width: { max: maxWidth } }),
      ...(maxHeight && { height: { max: maxHeight } }),
      ...(maxFrameRate && { frameRate: { max: maxFrameRate } }),
    };
    const stream = getDisplayMedia.call(self, { video, audio: false });
    return stream.finally(() => ask({ ask: 'capture-has-begun' }));
  };

  devices.getUserMedia = new Proxy(devices.getUserMedia, {
    apply(getUserMedia, self, args: [{ video?: { mandatory?: TabCapture } }?]) {
      const wanted = args[0]?.video?.mandatory;
      if (wanted?.chromeMediaSource !== 'tab') return Reflect.apply(getUserMedia, self, args);
      // One capture after the other: the page is blocked while it asks for a tab, and couldn't report the end of an
      // earlier one.
      const captured = last.then(() => capture(self, wanted));
      last = captured.catch(() => {});
      return captured;
    },
  });
}
