import { CUSTOM_FLAG_OVERRIDES_STORAGE_KEY } from '../util/product.ts';

type StoredItems = Readonly<Record<string, unknown>>;

/** A developer's own value for an experiment flag, which wins over the server's. */
export function developerOverride(items: StoredItems, flag: string): boolean | undefined {
  try {
    const value = JSON.parse(String(items[CUSTOM_FLAG_OVERRIDES_STORAGE_KEY]))?.[flag];
    return typeof value === 'boolean' ? value : undefined;
  } catch {
    return undefined;
  }
}

/** Whether a flag is on by what the main store holds. */
export function isFlagOn(items: StoredItems, flag: string): boolean {
  return developerOverride(items, flag) ?? String(items[flag]) === 'true';
}
