/** A page may believe to have another size than its view. */
import type { Size } from 'electron';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';

/** Whether the size was applied or cleared. */
export async function setViewportSize(
  _controller: WcvZOrderController,
  _tabKey: string,
  _size: Size | null,
): Promise<boolean> {
  return false;
}

/** Brings the page in line with what is wanted now. */
export async function applyViewportOverride(
  _controller: WcvZOrderController,
  _entry: WcvTabEntry,
  _update?: { caller: Size | null },
): Promise<void> {}

export function resetViewportOverride(controller: WcvZOrderController, entry: WcvTabEntry): void {
  const override = controller.viewportOverrides.get(entry.tabKey);
  if (override?.webContentsId !== entry.webContentsId) return;
  controller.applyViewportOverride(entry, { caller: null }).catch(() => {});
}

export function clearClipProtectedIdpViewportSync(
  _controller: WcvZOrderController,
  _entry: WcvTabEntry,
): void {}

/** The size of a page in a three-layer window that nobody gave one. */
export function resolveClipFallbackSize(
  _controller: WcvZOrderController,
  _entry: WcvTabEntry,
): Size | null {
  return null;
}

/** Sign-in pages always see their true size. */
export function isClipTabOnProtectedIdp(
  _controller: WcvZOrderController,
  _entry: WcvTabEntry,
): boolean {
  return false;
}

export function isProtectedTabUrl(
  _controller: WcvZOrderController,
  _entry: WcvTabEntry,
  _fallbackUrl: string,
): boolean {
  return false;
}
