import { CUSTOM_FLAG_OVERRIDES_STORAGE_KEY, type ExperimentFlag } from '../util/product.ts';

type StoredItems = Readonly<Record<string, unknown>>;

/** The value with which a developer overrides a setting or flag. Undefined without an override. */
export function developerValue(items: StoredItems, key: string): unknown {
  try {
    return JSON.parse(String(items[CUSTOM_FLAG_OVERRIDES_STORAGE_KEY]))?.[key];
  } catch {
    return undefined;
  }
}

/** The value with which a developer overrides an experiment flag. Undefined without an override. */
export function developerOverride(items: StoredItems, flag: ExperimentFlag): boolean | undefined {
  const value = developerValue(items, flag);
  return typeof value === 'boolean' ? value : undefined;
}

/** Whether a flag is on. `items` are those of the main store. */
export function isFlagOn(items: StoredItems, flag: ExperimentFlag): boolean {
  return developerOverride(items, flag) ?? String(items[flag]) === 'true';
}
