/**
 * Who knows that an agent drives a guest, and who must act on it, meet here. Nothing is kept of a
 * guest: each question is asked afresh, so the answer changes the moment its owner's state does.
 *
 * Each of these contains the one above it, but for `pinned`:
 *
 * | Name | True | Set by | To be asked |
 * |---|---|---|---|
 * | `isAgentStepActive` of a tab | while an agent's step runs in the tab | the Hub page: `setAgentControlling` | for how the tab is laid out, painted and given input |
 * | `isGuestAgentControlled` | also while the Hub page has marked the guest as the agent's, or given it an agent's download folder or answers for its dialogs | the predicates in `startGuestPolicy` | for all that only a user may do, see or be asked |
 * | `pinned` of a tab | while an agent keeps the tab, between its steps too | the Hub page: `setPinned` | for what becomes of the tab itself, such as its eviction |
 * | `isGuestAgentOwned` | while the guest is controlled or pinned | nobody: it is worked out | for what holds between an agent's steps too, such as which cookies the page may use |
 * | `everAgentOwned` of a tab | once a step has run in it or it was pinned, for good | the registry of tabs | for whether remote viewers may see the tab |
 */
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
    } catch {
      // One that fails may not keep the others from their work.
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
    } catch {
      // Its guest is being torn down.
    }
  }
  return false;
}
