import { developerOverride, isFlagOn } from '../store/flags.ts';
import { RC_BROWSER_STREAM_FLAG } from '../util/product.ts';

/** Whether the flag is on that lets remote viewers watch the agents' tabs. `items` are those of the main store. */
export function evaluateRemoteControlBrowserStreamEnabled(
  items: Readonly<Record<string, unknown>>,
  env = process.env,
  packaged = true,
): boolean {
  const override = developerOverride(items, RC_BROWSER_STREAM_FLAG);
  if (override !== undefined) return override;
  const isForced = !packaged && env.VMR_ENABLE_RC_BROWSER_STREAM === '1';
  return isForced || isFlagOn(items, RC_BROWSER_STREAM_FLAG);
}
