/**
 * Who knows that an agent drives a guest, and who must act on it, meet here. Nothing is kept of a
 * guest: each question is asked afresh, so the answer changes the moment its owner's state does.
 *
 * | Name | Says that | Set by | Ask it for |
 * |---|---|---|---|
 * | `isAgentStepActive` | an agent's step runs in the tab now | the Hub page | the tab's layout, painting and input |
 * | `isGuestAgentControlled` | that, or the guest is marked, armed or answered for as an agent's | `startGuestPolicy` | all that only a user may do or be asked |
 * | `pinned` | an agent keeps the tab, between its steps too | the Hub page | the tab's eviction |
 * | `isGuestAgentOwned` | one of the three above | worked out | what holds between steps too, such as cookies |
 * | `everAgentOwned` | an agent has had the tab at some time | the registry of tabs | whether remote viewers may see it |
 */
import { unexpected } from '../util/unexpected.ts';

export type GuestPredicate = (guestId: number) => boolean;
export type GuestListener = (guestId: number) => void;

const controlPredicates = new Set<GuestPredicate>();
const ownershipPredicates = new Set<GuestPredicate>();
const armedListeners = new Set<GuestListener>();
const leftListeners = new Set<GuestListener>();

/** For those who know that the agent acts on a guest right now. Must answer at once, from memory. */
export const registerGuestAgentControlPredicate = (predicate: GuestPredicate) =>
  join(controlPredicates, predicate);

/** For those who know that a guest belongs to an agent, between its steps too. */
export const registerGuestAgentOwnershipPredicate = (predicate: GuestPredicate) =>
  join(ownershipPredicates, predicate);

/** Called at each assertion of control, so also several times for one take-over. */
export const onGuestAgentControlArmed = (listener: GuestListener) => join(armedListeners, listener);

/** Called when whoever drove a guest for the agent is gone: what was set for it ends here. */
export const onGuestAgentLeft = (listener: GuestListener) => join(leftListeners, listener);

export const isGuestAgentControlled = (guestId: number): boolean =>
  isValidWebContentsId(guestId) && anyAgrees(controlPredicates, guestId);

export const isGuestAgentOwned = (guestId: number): boolean =>
  isGuestAgentControlled(guestId) ||
  (isValidWebContentsId(guestId) && anyAgrees(ownershipPredicates, guestId));

export const notifyGuestAgentControlArmed = (guestId: number) => notify(armedListeners, guestId);

export const notifyGuestAgentLeft = (guestId: number) => notify(leftListeners, guestId);

function notify(listeners: Set<GuestListener>, guestId: number): void {
  if (!isValidWebContentsId(guestId)) return;
  for (const listener of [...listeners]) {
    try {
      listener(guestId);
    } catch (error) {
      // One that fails may not keep the others from their work.
      unexpected(error);
    }
  }
}

export const isValidWebContentsId = (id: unknown): id is number =>
  Number.isInteger(id) && Number(id) > 0;

function join<T>(members: Set<T>, member: T): () => void {
  members.add(member);
  let isIn = true;
  return () => {
    // It may have joined again since.
    if (isIn) members.delete(member);
    isIn = false;
  };
}

function anyAgrees(predicates: Set<GuestPredicate>, guestId: number): boolean {
  for (const predicate of predicates) {
    try {
      if (predicate(guestId)) return true;
    } catch (error) {
      unexpected(error);
    }
  }
  return false;
}
