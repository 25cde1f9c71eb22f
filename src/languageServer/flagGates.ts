import { CUSTOM_FLAG_OVERRIDES_STORAGE_KEY, RC_BROWSER_STREAM_FLAG } from '../util/product.ts';

type StoredItems = Readonly<Record<string, unknown>>;

/** Whether remote viewers may watch the agent's browser, by what the main store holds. */
export function evaluateRemoteControlBrowserStreamEnabled(
  items: StoredItems,
  env = process.env,
  packaged = true,
): boolean {
  const override = developerOverride(items, RC_BROWSER_STREAM_FLAG);
  if (override !== undefined) return override;
  if (!packaged && env.VMR_ENABLE_RC_BROWSER_STREAM === '1') return true;
  return String(items[RC_BROWSER_STREAM_FLAG]) === 'true';
}

/** A developer's own value for a flag wins over the server's. */
function developerOverride(items: StoredItems, flag: string): boolean | undefined {
  try {
    const value = JSON.parse(String(items[CUSTOM_FLAG_OVERRIDES_STORAGE_KEY]))?.[flag];
    return typeof value === 'boolean' ? value : undefined;
  } catch {
    return undefined;
  }
}
