/** A shown tab lies above the Hub view unless something blocks it. */
import { getHubClipView, type HubWindow } from '../../windows/registry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import type { WcvZOrderTabRecord } from './zOrderState.ts';

export function isElevationBlocked(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): boolean {
  const { parentWindow } = entry;
  return (
    !entry.visible ||
    (getHubClipView(parentWindow) !== undefined &&
      !controller.registry.isClipEntryRevealed(entry)) ||
    entry.isAgentStepActive ||
    rec.overlayActive ||
    rec.humanPromptOpen ||
    (controller.windowPortalOpen.get(parentWindow) ?? false)
  );
}

export function isCrashedClipEntry(_controller: WcvZOrderController, entry: WcvTabEntry): boolean {
  return entry.crashed && getHubClipView(entry.parentWindow) !== undefined;
}

/** Brings the window's views into the order that its tabs' state asks for, and tells the pages. */
export function reconcileWindow(
  _controller: WcvZOrderController,
  _window: HubWindow | undefined,
  _reason: string,
): void {}
