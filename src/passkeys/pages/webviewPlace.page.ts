type WebviewElement = Element & { getWebContentsId?(): number };

/** Where the page shows the guest that it embeds, in whole pixels. Nothing if nobody can see it. */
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
