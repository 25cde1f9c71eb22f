/**
 * Whether an agent drives a guest. Modules that know register a predicate, and modules that must react add a
 * listener. No answer is cached, so it changes the moment the state behind a predicate does.
 *
 * | Name | Says that | Set by | Ask it for |
 * |---|---|---|---|
 * | `isAgentStepActive` | an agent's step runs in the tab now | the Hub page | the tab's layout, painting and input |
 * | `isGuestAgentControlled` | that, or the Hub page has given an agent the guest, its downloads or its dialogs | `startGuestPolicy` | all that only a user may do or be asked |
 * | `pinned` | an agent keeps the tab, between its steps too | the Hub page | the tab's eviction |
 * | `isGuestAgentOwned` | one of the three above | derived from them | what holds between steps too, such as cookies |
 * | `everAgentOwned` | an agent has had the tab at some time | the registry of tabs | whether remote viewers may see it |
 */
import { unexpected } from '../util/unexpected.ts';

export type GuestPredicate = (guestId: number) => boolean;
type GuestListener = (guestId: number) => void;

const controlPredicates = new Set<GuestPredicate>();
const ownershipPredicates = new Set<GuestPredicate>();
const armedListeners = new Set<GuestListener>();
const leftListeners = new Set<GuestListener>();

/** Adds a test for whether an agent acts on a guest right now. It must answer synchronously. */
export const registerGuestAgentControlPredicate = (predicate: GuestPredicate) =>
  join(controlPredicates, predicate);

/** Adds a test for whether a guest belongs to an agent, between the agent's steps too. */
export const registerGuestAgentOwnershipPredicate = (predicate: GuestPredicate) =>
  join(ownershipPredicates, predicate);

/** Calls the listener whenever an agent's control of a guest is asserted, so several times for one take-over. */
export const onGuestAgentControlArmed = (listener: GuestListener) => join(armedListeners, listener);

/** Calls the listener when the Hub page that ran a guest's agent has gone, to undo what it had set for the agent. */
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
      // A listener that fails must not keep the others from their work.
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
    // The same function may have been added again since.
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
