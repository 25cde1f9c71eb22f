import type { WebContents } from 'electron';
import { pageCall } from '../../util/pageCall.ts';
import { unexpected } from '../../util/unexpected.ts';
import {
  canExecuteJs,
  executeScriptInIsolatedWorldWhenReady,
  POPUP_GUARD_ISOLATED_WORLD_ID,
  waitForWebContentsCanExecuteJs,
} from './isolatedWorlds.ts';

export interface PopupDismissalOptions {
  /** Only takes the focus from controls that open native popups. */
  onlyPopupControls?: boolean;
  /** Asked when the page had to finish loading first: the reason may be gone by then. */
  shouldStillDismiss?(): boolean;
  worldId?: number;
}

/** Undefined means that the popups are closed in any case. */
type Guard = PopupDismissalOptions['shouldStillDismiss'];

/** All dismissals that were requested while the page loaded. At most one of the two kinds runs afterwards. */
interface PopupDismissalBatch {
  worldId: number;
  unconditional?: { guard: Guard };
  popupOnly?: { guard: Guard };
}

const batches = new WeakMap<WebContents, PopupDismissalBatch>();

/** Closes native lists and pickers of the guest, which would float over the Hub. Never throws. */
export function dismissNativeGuestPopups(
  guest: WebContents | undefined,
  options: PopupDismissalOptions = {},
): void {
  const { onlyPopupControls = false, worldId = POPUP_GUARD_ISOLATED_WORLD_ID } = options;
  if (!guest || guest.isDestroyed() || !guest.getURL().trim()) return;
  const batch = batches.get(guest);
  if (canExecuteJs(guest)) {
    if (batch?.unconditional && onlyPopupControls) delete batch.popupOnly;
    else batches.delete(guest);
    dismiss(guest, worldId, onlyPopupControls);
    return;
  }
  const side = onlyPopupControls ? 'popupOnly' : 'unconditional';
  const guard = options.shouldStillDismiss;
  if (batch) {
    const earlier = batch[side];
    batch.worldId = worldId;
    batch[side] = { guard: earlier ? mergeDismissGuards(earlier.guard, guard) : guard };
    return;
  }
  const created: PopupDismissalBatch = { worldId, [side]: { guard } };
  batches.set(guest, created);
  flush(guest, created).catch(unexpected);
}

/** Runs the batch once the page has loaded, unless a later request has replaced it. */
async function flush(guest: WebContents, batch: PopupDismissalBatch): Promise<void> {
  while (!guest.isDestroyed() && batches.get(guest) === batch && !canExecuteJs(guest)) {
    await waitForWebContentsCanExecuteJs(guest);
  }
  if (batches.get(guest) !== batch) return;
  batches.delete(guest);
  if (guest.isDestroyed() || !guest.getURL().trim()) return;
  const { worldId, unconditional, popupOnly } = batch;
  const isStillWanted = (side?: { guard: Guard }) => side !== undefined && (side.guard?.() ?? true);
  if (isStillWanted(unconditional)) dismiss(guest, worldId, false);
  else if (isStillWanted(popupOnly)) dismiss(guest, worldId, true);
}

function dismiss(guest: WebContents, worldId: number, onlyPopupControls: boolean): void {
  const code = pageCall('nativePopupDismissal', onlyPopupControls);
  executeScriptInIsolatedWorldWhenReady(guest, worldId, [{ code }]).catch(() => {});
}

function mergeDismissGuards(one: Guard, other: Guard): Guard {
  if (!one || !other) return undefined;
  return one === other ? one : () => one() || other();
}
