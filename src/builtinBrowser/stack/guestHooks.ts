/** What the controller hears of a tab's page: the user's gestures, its cursor, its life. */
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import type { WcvZOrderTabRecord } from './zOrderState.ts';

export interface GuestHookBag {
  /** Undo the hooks of this page. */
  detach: (() => void)[];
  isDestructionWatched: boolean;
  afterDestruction?: () => void;
}

/** Does nothing when the hooks are in place. */
export function attachGuestHooks(
  _controller: WcvZOrderController,
  _entry: WcvTabEntry,
  _rec: WcvZOrderTabRecord,
): void {}

export interface NavigationDetails {
  url?: string;
  isMainFrame?: boolean;
  isSameDocument?: boolean;
  isInPlace?: boolean;
  defaultPrevented?: boolean;
}

export function handlePreCommitNavigation(
  _controller: WcvZOrderController,
  _entry: WcvTabEntry,
  _rec: WcvZOrderTabRecord,
  _details: NavigationDetails,
  _url?: string,
  _isInPlace?: boolean,
  _isMainFrame?: boolean,
): void {}

/** The page has another document: what was pressed on the old one is stale. */
export function bumpClipCommitSeq(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rec: WcvZOrderTabRecord,
): void {
  rec.clipCommitSeq++;
  controller.clearTabDragState(entry);
}
