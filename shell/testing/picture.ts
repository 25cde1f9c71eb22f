/*
 * Draws a window's tree of views onto one canvas and encodes the result. The walk starts at the
 * content view and takes children in order, so a later child covers an earlier one. A view with a
 * page contributes a capture of the page's surface, another view its background colour if it has
 * one.
 */
import type { SKRSContext2D } from '@napi-rs/canvas';
import { WebContents } from '../contents/contents.ts';
import { loadCanvas } from '../system/canvas.ts';
import { View, WebContentsView } from '../windows/views.ts';
import type { BaseWindow } from '../windows/windows.ts';

/** A picture of the window with all its views, as PNG. */
export async function windowPicture(window: BaseWindow): Promise<Buffer> {
  const { width, height } = window.getContentBounds();
  const { createCanvas } = loadCanvas();
  const canvas = createCanvas(width, height);
  await paint(canvas.getContext('2d'), window.contentView as unknown as View);
  return canvas.encode('png');
}

async function paint(context: SKRSContext2D, view: View): Promise<void> {
  const { x, y, width, height } = view.getBounds();
  // A hidden or empty view drops out with all its children. This comes before save, so no restore
  // is owed.
  if (!view.getVisible() || width === 0 || height === 0) return;
  context.save();
  // Bounds are relative to the parent, so translations add up: a child at x 10 in a view at x 20
  // starts at 30.
  context.translate(x, y);
  context.beginPath();
  context.rect(0, 0, width, height);
  context.clip();
  if (view instanceof WebContentsView) {
    const contents = view.webContents as unknown as WebContents;
    const { loadImage } = loadCanvas();
    context.drawImage(await loadImage(await WebContents.pageOf(contents).surface.capture()), 0, 0);
  } else {
    const color = View.colorOf(view);
    if (color) {
      context.fillStyle = `rgba(${color.r},${color.g},${color.b},${color.a})`;
      context.fillRect(0, 0, width, height);
    }
  }
  // One child at a time, since they share the context with its translation and clip.
  for (const child of view.children) await paint(context, child as unknown as View);
  context.restore();
}
