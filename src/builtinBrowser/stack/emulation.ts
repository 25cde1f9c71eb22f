/** What a page is made to believe while others than the user drive it: its focus, and its drags. */
import type { Protocol } from 'devtools-protocol';
import { isRecord } from '../../util/isRecord.ts';
import { getHubCatcherView, getHubClipView } from '../../windows/registry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import type { WcvZOrderTabRecord } from './zOrderState.ts';

/** Whether the page must go on believing that it has the keyboard. */
export function shouldRetainUserFocusEmulation(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): boolean {
  // Needs all three: a window with a clip view, a grant from the user, and nothing that blocks the
  // tab now. The latch outlives a block, so the answer turns true again once the block ends.
  return (
    getHubClipView(entry.parentWindow) !== undefined &&
    rec.userElevationLatch &&
    !controller.isElevationBlocked(entry, rec)
  );
}

export function syncTabFocusEmulation(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  if (entry.crashed || entry.guest.isDestroyed()) return;
  // An attached page can be told at once. Otherwise the debugger is attached only when a retained
  // grant or a remote stream needs the emulation, so a page with neither is not attached merely to
  // hear "off".
  if (rec.cdpAttached) {
    void controller.syncFocusEmulation(entry, rec);
    return;
  }
  const isNeeded =
    controller.shouldRetainUserFocusEmulation(entry, rec) ||
    controller.registry.isRemoteStreamActive(entry.tabKey);
  if (isNeeded) void controller.ensureCdpAttached(entry);
}

export async function syncFocusEmulation(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): Promise<void> {
  // While the blur is put off until the catcher hides, the emulation stays as it is.
  if (rec.pendingLeaveBlur || entry.crashed) return;
  const { isAgentStepActive, parentWindow, shownInVisibleClip, tabKey } = entry;
  // One reason is enough. A tab that is not shown in its window's clip has it on even with no
  // agent, while a shown tab without step, grant or stream has it off.
  const enabled =
    isAgentStepActive ||
    (getHubClipView(parentWindow) !== undefined && !shownInVisibleClip) ||
    controller.shouldRetainUserFocusEmulation(entry, rec) ||
    controller.registry.isRemoteStreamActive(tabKey);
  await switchOnPage(entry, rec, FOCUS_EMULATION, enabled);
}

/** Windows with a catcher repeat the page's own drags, since the pointer never reaches it there. */
export async function syncDragInterception(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): Promise<void> {
  const { parentWindow, isAgentStepActive } = entry;
  const enabled = getHubCatcherView(parentWindow) !== null && !isAgentStepActive;
  if (enabled) controller.catcherOf(parentWindow);
  if (controller.isCrashedClipEntry(entry)) return;
  await switchOnPage(entry, rec, DRAG_INTERCEPTION, enabled);
}

/**
 * Ties a debugger command to its two fields in the record, so that both switches share the logic
 * of switchOnPage: state is the value last asked for, seq counts the commands sent.
 */
interface Switch {
  method: string;
  state: 'focusEmulationEnabled' | 'dragInterceptionEnabled';
  seq: 'focusEmulationSeq' | 'dragInterceptionSeq';
}

const FOCUS_EMULATION: Switch = {
  method: 'Emulation.setFocusEmulationEnabled',
  state: 'focusEmulationEnabled',
  seq: 'focusEmulationSeq',
};
const DRAG_INTERCEPTION: Switch = {
  method: 'Input.setInterceptDrags',
  state: 'dragInterceptionEnabled',
  seq: 'dragInterceptionSeq',
};

/** Sent on a change only. What was never on is never switched off. */
async function switchOnPage(
  { guest, webContentsId }: WcvTabEntry,
  rec: WcvZOrderTabRecord,
  { method, state, seq }: Switch,
  enabled: boolean,
): Promise<void> {
  // A missing state counts as off, which is why a first request for "off" sends nothing.
  const { [state]: before = false } = rec;
  if (!rec.cdpAttached || guest.isDestroyed() || before === enabled) return;
  // Set before the await, so a second call with the same value returns early instead of sending
  // the command twice.
  rec[state] = enabled;
  const sent = ++rec[seq];
  try {
    await guest.debugger.sendCommand(method, { enabled });
  } catch {
    // Only the newest command may take its value back, which lets the next sync try again. If "on"
    // goes out as 1 and "off" as 2, a late failure of 1 finds seq at 2 and leaves the state off.
    // After a detach or a change of page the record is not touched either.
    const isLatest = rec.webContentsId === webContentsId && rec.cdpAttached && rec[seq] === sent;
    if (isLatest) rec[state] = before;
  }
}

/** Gives a drag that the page has begun to the press that began it. */
export function handleDragIntercepted(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
  method: string,
  params: unknown,
): void {
  if (method !== 'Input.dragIntercepted' || !isRecord(params) || !isRecord(params.data)) return;
  const catcher = controller.catcherOf(entry.parentWindow);
  // The record must still describe this page; a drag reported for another one is dropped.
  if (rec.webContentsId !== entry.webContentsId || !catcher) return;
  const data = params.data as unknown as Protocol.Input.DragData;
  // The press keeps the data, marked as not yet entered. Without a press nothing would carry the
  // drag on, so it is cancelled on the page at 0, 0 with no modifiers.
  const press = catcher.presses.on(controller.refOf(entry));
  if (press) press.interceptedDrag = { data, entered: false };
  else controller.emitBestEffortDragCancel(entry, { x: 0, y: 0, modifiers: 0 }, data);
}
