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
  /** Takes the focus only from controls that open something of the system's. */
  onlyPopupControls?: boolean;
  /** Asked if the page was still loading: things may have changed by then. */
  shouldStillDismiss?(): boolean;
  worldId?: number;
}

/** None always agrees. */
type Guard = PopupDismissalOptions['shouldStillDismiss'];

/** What was asked while the page loaded. At most one of the two runs when it has. */
interface PopupDismissalBatch {
  worldId: number;
  unconditional?: { guard: Guard };
  popupOnly?: { guard: Guard };
}

const batches = new WeakMap<WebContents, PopupDismissalBatch>();

/** Closes lists and pickers that the guest has open, which would float over the Hub. Never throws. */
export function dismissNativeGuestPopups(
  guest: WebContents | undefined,
  options: PopupDismissalOptions = {},
): void {
  const { onlyPopupControls = false, worldId = POPUP_GUARD_ISOLATED_WORLD_ID } = options;
  // Without a document there is nothing open.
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

/** A batch that is no longer the page's was overtaken. */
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
