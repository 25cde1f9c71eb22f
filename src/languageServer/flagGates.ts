import { developerOverride, isFlagOn } from '../store/flags.ts';
import { RC_BROWSER_STREAM_FLAG } from '../util/product.ts';

/** Whether remote viewers may watch the agent's browser, by what the main store holds. */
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
