/** A PDF that a page shows instead of downloading is fetched again for the agent. */

/** The guest is gone: whatever was still to be fetched for it is dropped. */
export function clearInlinePdfDedupeForOwner(_guestId: number): void {}
