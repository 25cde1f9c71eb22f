/** Native popups of a tab would lie above everything: one that isn't on top may open none. */
import type { WebContents } from 'electron';
import { liveFramesOf } from '../../guest/liveFrames.ts';
import {
  executeScriptInFrameIsolatedWorld,
  executeScriptInIsolatedWorldWhenReady,
  POPUP_GUARD_ISOLATED_WORLD_ID,
  waitForWebContentsCanExecuteJs,
} from '../../guest/scripts/isolatedWorlds.ts';
import { pageCall } from '../../util/pageCall.ts';
import { within } from '../../util/within.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import { NON_ELEVATED_POPUP_SUPPRESSION_CSS } from './popupSuppressionCss.ts';
import type { WcvZOrderTabRecord } from './zOrderState.ts';

export function shouldSuppressNativePopups(
  _controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): boolean {
  return !entry.visible || rec.zOrder !== 1;
}

/** Brings the page's style sheet, guard and file chooser in line with the tab's layer. Never fails. */
export async function syncPopupSuppression(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): Promise<void> {
  // A page that has crashed never answers. Its next document asks again.
  if (entry.guest.isDestroyed() || entry.crashed) return;
  const suppress = controller.shouldSuppressNativePopups(entry, rec);
  if (suppress) insertStyles(controller, entry, rec);
  else removeStyles(entry.guest, rec);
  syncGuard(controller, entry, rec, suppress);
  await Promise.all([
    rec.popupSuppressionCssInFlight,
    rec.isolatedGuardInFlight,
    controller.syncFileChooserInterception(entry, rec),
  ]);
}

function insertStyles(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  if (rec.popupSuppressionCssKey || rec.popupSuppressionCssInFlight) return;
  const { guest } = entry;
  const generation = ++rec.popupCssGeneration;
  const insertion = guest
    .insertCSS(NON_ELEVATED_POPUP_SUPPRESSION_CSS, { cssOrigin: 'user' })
    .then(async (key) => {
      if (!key) return;
      const isWanted =
        !guest.isDestroyed() &&
        rec.webContentsId === entry.webContentsId &&
        rec.popupCssGeneration === generation &&
        controller.shouldSuppressNativePopups(entry, rec);
      if (isWanted) rec.popupSuppressionCssKey = key;
      else await guest.removeInsertedCSS(key);
    })
    // The next sync inserts them again.
    .catch(() => {})
    .finally(() => {
      if (rec.popupSuppressionCssInFlight === insertion) {
        rec.popupSuppressionCssInFlight = undefined;
      }
    });
  rec.popupSuppressionCssInFlight = insertion;
}

function removeStyles(guest: WebContents, rec: WcvZOrderTabRecord): void {
  const key = rec.popupSuppressionCssKey;
  rec.popupCssGeneration++;
  rec.popupSuppressionCssKey = undefined;
  rec.popupSuppressionCssInFlight = undefined;
  if (key) guest.removeInsertedCSS(key).catch(() => {});
}

function syncGuard(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
  suppress: boolean,
): void {
  const { guest, webContentsId } = entry;
  // The first document brings the guard with it.
  if (guest.getURL().trim() === '') return;
  if (guest.isLoadingMainFrame()) {
    controller.syncSubframePopupSuppression(guest, suppress);
    void guardAfterLoad(controller, entry, rec);
    return;
  }
  if (rec.isolatedGuardSuppressed === suppress) return;
  rec.isolatedGuardSuppressed = suppress;
  const code = guardCode(controller, webContentsId, suppress);
  const runs = Promise.all([
    executeScriptInIsolatedWorldWhenReady(guest, POPUP_GUARD_ISOLATED_WORLD_ID, [{ code }]).catch(
      () => {},
    ),
    ...controller.syncSubframePopupSuppression(guest, suppress),
  ]).then(() => {
    if (rec.isolatedGuardInFlight === runs) rec.isolatedGuardInFlight = undefined;
  });
  rec.isolatedGuardInFlight = runs;
}

/** However often the layer changes while a page loads, it costs one run afterwards. */
async function guardAfterLoad(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): Promise<void> {
  if (rec.isolatedGuardFlushPending) return;
  rec.isolatedGuardFlushPending = true;
  const { guest, tabKey, webContentsId } = entry;
  await waitForWebContentsCanExecuteJs(guest);
  if (rec.webContentsId !== webContentsId) return;
  rec.isolatedGuardFlushPending = false;
  if (guest.isDestroyed() || controller.tabStates.get(tabKey) !== rec) return;
  await controller.syncPopupSuppression(entry, rec);
}

const guardCode = (
  { fileChooserController }: WcvZOrderController,
  guestId: number,
  suppress: boolean,
): string => pageCall('popupGuard', suppress, fileChooserController.isFileChooserAllowed(guestId));

/** Starts the guard in every subframe. */
export function syncSubframePopupSuppression(
  controller: WcvZOrderController,
  guest: WebContents,
  suppress: boolean,
): Promise<unknown>[] {
  if (guest.isDestroyed()) return [];
  const code = guardCode(controller, guest.id, suppress);
  return liveFramesOf(guest)
    .filter((frame) => frame.parent)
    .map((frame) =>
      executeScriptInFrameIsolatedWorld(frame, POPUP_GUARD_ISOLATED_WORLD_ID, [{ code }]).catch(
        () => {},
      ),
    );
}

/** Done once a press can't open a popup that the tab may not have. */
export async function ensurePopupSuppressionBeforeInput(
  controller: WcvZOrderController,
  tabKey: string,
): Promise<void> {
  const entry = controller.registry.getEntry(tabKey);
  if (!entry || entry.guest.isDestroyed()) return;
  const rec = controller.ensureRecord(entry);
  if (!controller.shouldSuppressNativePopups(entry, rec)) return;
  // A page that ends or moves on never answers. A busy one takes the press after all this.
  await within(controller.pageEnableTimeoutMs, controller.syncPopupSuppression(entry, rec));
}

export async function syncFileChooserInterception(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): Promise<void> {
  const { guest } = entry;
  if (!rec.cdpAttached || guest.isDestroyed()) return;
  // The page may end at any moment.
  await controller.fileChooserController.syncInterception(guest).catch(() => {});
}
