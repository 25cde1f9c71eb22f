interface TabCapture {
  chromeMediaSource?: string;
  chromeMediaSourceId?: string;
  maxWidth?: number;
  maxHeight?: number;
  maxFrameRate?: number;
}

/**
 * Electron's way to capture a tab: by an id that the application has got for this page. Chromium has
 * that for its own extensions only, but lets any page capture the tab that has a certain title.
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
      // While the page asks for a tab it stands still, and couldn't end the turn of the one before.
      const captured = last.then(() => capture(self, wanted));
      last = captured.catch(() => {});
      return captured;
    },
  });
}
