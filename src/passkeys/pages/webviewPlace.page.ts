type WebviewElement = Element & { getWebContentsId?(): number };

/** The position at which a page shows its embedded guest, in whole pixels. Null if the guest isn't visible. */
export function run(guestId: number) {
  const webviews: WebviewElement[] = [...document.querySelectorAll('webview')];
  const webview = webviews.find((element) => element.getWebContentsId?.() === guestId);
  if (!webview) return null;
  const { display, visibility } = getComputedStyle(webview);
  const { left, top, width, height } = webview.getBoundingClientRect();
  if (display === 'none' || visibility === 'hidden' || !width || !height) return null;
  const [x, y, w, h] = [left, top, width, height].map(Math.round);
  return { x, y, width: w, height: h };
}
