/** Takes screenshots of tabs, also of hidden ones. */
import { setTimeout as pause } from 'node:timers/promises';
import { type NativeImage, nativeImage } from 'electron';
import { within } from '../../util/within.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { StackedTab } from './stackedTab.ts';

/** Pause before the second attempt: about two frames at 60 Hz. */
const CAPTURE_RETRY_MS = 35;
const CAPTURE_TIMEOUT_MS = 2000;
/** Pixels of the longer side of the pictures that Hub pages ask for. */
const MAX_SIDE = 1024;

export async function captureTab(tab: StackedTab): Promise<NativeImage | null> {
  const { entry, controller, stack, session, viewport } = tab;
  // In a three-layer window a tab that was never shown has nothing to capture until it has a size.
  await session.inTime(viewport.sync()).catch(() => {});
  if (!tab.isLive) return null;
  controller.registry.prepareHiddenCapture(entry.tabKey);
  return (await captureSurface(entry)) ?? (stack.hasClip ? takeScreenshot(tab) : null);
}

async function captureSurface({ guest }: WcvTabEntry): Promise<NativeImage | null> {
  for (let attempt = 0; attempt < 2 && !guest.isDestroyed(); attempt++) {
    if (attempt > 0) await pause(CAPTURE_RETRY_MS);
    if (guest.isDestroyed()) return null;
    const image = await within(CAPTURE_TIMEOUT_MS, guest.capturePage()).catch(() => undefined);
    if (image && !image.isEmpty()) return image;
  }
  return null;
}

async function takeScreenshot({ entry, session }: StackedTab): Promise<NativeImage | null> {
  const half = Math.floor(CAPTURE_TIMEOUT_MS / 2);
  // With `fromSurface: false` macOS would ask the user for the permission to record the screen.
  const attempts =
    process.platform === 'darwin'
      ? [{ budgetMs: CAPTURE_TIMEOUT_MS, params: { format: 'png' } }]
      : [
          { budgetMs: half, params: { format: 'png' } },
          { budgetMs: half, params: { format: 'png', fromSurface: false } },
        ];
  for (const { budgetMs, params } of attempts) {
    if (entry.guest.isDestroyed()) return null;
    const shot = session.send('Page.captureScreenshot', params);
    const { data } = ((await within(budgetMs, shot).catch(() => undefined)) ?? {}) as {
      data?: unknown;
    };
    if (typeof data !== 'string' || !data) continue;
    const image = nativeImage.createFromBuffer(Buffer.from(data, 'base64'));
    if (!image.isEmpty()) return image;
  }
  return null;
}

/** The picture as a PNG data URL, scaled down if need be. */
export function toSmallDataUrl(image: NativeImage): string {
  const { width, height } = image.getSize();
  if (Math.max(width, height) <= MAX_SIDE) return image.toDataURL();
  const side = width >= height ? { width: MAX_SIDE } : { height: MAX_SIDE };
  const smaller = image.resize({ ...side, quality: 'good' });
  return (smaller.isEmpty() ? image : smaller).toDataURL();
}
