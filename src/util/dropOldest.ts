/** Deletes the entries that were inserted first until the collection has at most `max`. */
export function dropOldest(collection: Map<unknown, unknown> | Set<unknown>, max: number): void {
  for (const oldest of collection.keys()) {
    if (collection.size <= max) return;
    collection.delete(oldest);
  }
}
