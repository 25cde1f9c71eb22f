import {
  CUSTOM_FLAG_OVERRIDES_STORAGE_KEY,
  type ExperimentFlag,
  RC_BROWSER_STREAM_FLAG,
} from '../util/product.ts';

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
function developerOverride(items: StoredItems, flag: ExperimentFlag): boolean | undefined {
  const value = developerValue(items, flag);
  return typeof value === 'boolean' ? value : undefined;
}

/** Whether a flag is on. `items` are those of the main store. */
export function isFlagOn(items: StoredItems, flag: ExperimentFlag): boolean {
  return developerOverride(items, flag) ?? String(items[flag]) === 'true';
}

/** Whether the flag is on that lets remote viewers watch the agents' tabs. `items` are those of the main store. */
export function evaluateRemoteControlBrowserStreamEnabled(
  items: StoredItems,
  env = process.env,
  packaged = true,
): boolean {
  const override = developerOverride(items, RC_BROWSER_STREAM_FLAG);
  if (override !== undefined) return override;
  const isForced = !packaged && env.VMR_ENABLE_RC_BROWSER_STREAM === '1';
  return isForced || isFlagOn(items, RC_BROWSER_STREAM_FLAG);
}
