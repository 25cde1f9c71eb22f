import type { SKRSContext2D } from '@napi-rs/canvas';
import { WebContents } from '../contents/contents.ts';
import { loadCanvas } from '../system/canvas.ts';
import { View, WebContentsView } from '../windows/views.ts';
import type { BaseWindow } from '../windows/windows.ts';

/** A page that was never painted leaves the first request hanging; a second one wakes it. */
const ASK_AGAIN_MS = 50;

export async function pagePicture(contents: WebContents): Promise<Buffer> {
  const page = WebContents.pageOf(contents);
  const capture = () =>
    page.send('Page.captureScreenshot', { format: 'png', optimizeForSpeed: true });
  const again = Promise.withResolvers<{ data: string }>();
  const timer = setTimeout(() => capture().then(again.resolve, again.reject), ASK_AGAIN_MS);
  const { data } = await Promise.race([capture(), again.promise]);
  clearTimeout(timer);
  return Buffer.from(data, 'base64');
}

/** The window with its views laid over each other, bottom to top. */
export async function windowPicture(window: BaseWindow): Promise<Buffer> {
  const { width, height } = window.getContentBounds();
  const { createCanvas } = loadCanvas();
  const canvas = createCanvas(width, height);
  await paint(canvas.getContext('2d'), window.contentView as unknown as View, 0, 0);
  return canvas.encode('png');
}

async function paint(context: SKRSContext2D, view: View, left: number, top: number): Promise<void> {
  const { x, y, width, height } = view.getBounds();
  if (!view.getVisible() || width === 0 || height === 0) return;
  context.save();
  context.translate(left + x, top + y);
  context.beginPath();
  context.rect(0, 0, width, height);
  context.clip();
  if (view instanceof WebContentsView) {
    const contents = view.webContents as unknown as WebContents;
    const { loadImage } = loadCanvas();
    context.drawImage(await loadImage(await pagePicture(contents)), 0, 0);
  } else {
    const color = View.colorOf(view);
    if (color) {
      context.fillStyle = `rgba(${color.r},${color.g},${color.b},${color.a})`;
      context.fillRect(0, 0, width, height);
    }
  }
  for (const child of view.children) await paint(context, child as unknown as View, 0, 0);
  context.restore();
}
