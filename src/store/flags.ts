import { CUSTOM_FLAG_OVERRIDES_STORAGE_KEY } from '../util/product.ts';

type StoredItems = Readonly<Record<string, unknown>>;

/** What a developer has put in the place of a setting or flag. */
export function developerValue(items: StoredItems, key: string): unknown {
  try {
    return JSON.parse(String(items[CUSTOM_FLAG_OVERRIDES_STORAGE_KEY]))?.[key];
  } catch {
    return undefined;
  }
}

/** A developer's own value for an experiment flag, which wins over the server's. */
export function developerOverride(items: StoredItems, flag: string): boolean | undefined {
  const value = developerValue(items, flag);
  return typeof value === 'boolean' ? value : undefined;
}

/** Whether a flag is on by what the main store holds. */
export function isFlagOn(items: StoredItems, flag: string): boolean {
  return developerOverride(items, flag) ?? String(items[flag]) === 'true';
}
