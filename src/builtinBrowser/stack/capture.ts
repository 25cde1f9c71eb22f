/** Pictures of tabs, hidden ones too. */
import { setTimeout as pause } from 'node:timers/promises';
import { type NativeImage, nativeImage } from 'electron';
import { within } from '../../util/within.ts';
import { getHubClipView } from '../../windows/registry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';

/** About two frames at 60 Hz. */
const CAPTURE_RETRY_MS = 35;
const CDP_CAPTURE_TIMEOUT_MS = 2000;
const MAX_SIDE = 1024;

export async function capturePageImage(
  controller: WcvZOrderController,
  tabKey: string,
): Promise<NativeImage | null> {
  const entry = controller.registry.getEntry(tabKey);
  if (!entry || entry.guest.isDestroyed()) return null;
  const hasClip = getHubClipView(entry.parentWindow) !== undefined;
  if (hasClip) {
    // A tab that was never shown has no surface without a size.
    await controller.applyViewportOverride(entry).catch(() => {});
    if (entry.guest.isDestroyed()) return null;
  }
  controller.registry.prepareHiddenCapture(tabKey);
  const image = await captureSurface(entry);
  if (image || !hasClip) return image;
  return takeScreenshot(controller, entry);
}

async function captureSurface({ guest }: WcvTabEntry): Promise<NativeImage | null> {
  for (let attempt = 0; attempt < 2 && !guest.isDestroyed(); attempt++) {
    if (attempt > 0) await pause(CAPTURE_RETRY_MS);
    if (guest.isDestroyed()) return null;
    const image = await guest.capturePage().catch(() => undefined);
    if (image && !image.isEmpty()) return image;
  }
  return null;
}

async function takeScreenshot(
  controller: WcvZOrderController,
  { tabKey, guest }: WcvTabEntry,
): Promise<NativeImage | null> {
  const half = Math.floor(CDP_CAPTURE_TIMEOUT_MS / 2);
  // On macOS a picture that isn't of the surface would ask for the right to record the screen.
  const attempts =
    process.platform === 'darwin'
      ? [{ budgetMs: CDP_CAPTURE_TIMEOUT_MS, params: { format: 'png' } }]
      : [
          { budgetMs: half, params: { format: 'png' } },
          { budgetMs: half, params: { format: 'png', fromSurface: false } },
        ];
  for (const { budgetMs, params } of attempts) {
    if (guest.isDestroyed()) return null;
    const shot = controller.sendCdp(tabKey, 'Page.captureScreenshot', params);
    const { data } = ((await within(budgetMs, shot).catch(() => undefined)) ?? {}) as {
      data?: unknown;
    };
    if (typeof data !== 'string' || !data) continue;
    const image = nativeImage.createFromBuffer(Buffer.from(data, 'base64'));
    if (!image.isEmpty()) return image;
  }
  return null;
}

/** A PNG data URL of the tab, small enough for whoever asks often. */
export async function capturePage(
  controller: WcvZOrderController,
  tabKey: string,
): Promise<string | null> {
  const image = await controller.capturePageImage(tabKey);
  if (!image) return null;
  const { width, height } = image.getSize();
  if (Math.max(width, height) <= MAX_SIDE) return image.toDataURL();
  const side = width >= height ? { width: MAX_SIDE } : { height: MAX_SIDE };
  const smaller = image.resize({ ...side, quality: 'good' });
  return (smaller.isEmpty() ? image : smaller).toDataURL();
}
