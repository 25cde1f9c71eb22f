/** A collection in the order of its entries' age forgets the oldest. */
export function dropOldest(collection: Map<unknown, unknown> | Set<unknown>, max: number): void {
  for (const oldest of collection.keys()) {
    if (collection.size <= max) return;
    collection.delete(oldest);
  }
}
