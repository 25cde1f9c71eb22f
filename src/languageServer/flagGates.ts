import { developerOverride, isFlagOn } from '../store/flags.ts';
import { RC_BROWSER_STREAM_FLAG } from '../util/product.ts';

/** Whether remote viewers may watch the agent's browser, by what the main store holds. */
export function evaluateRemoteControlBrowserStreamEnabled(
  items: Readonly<Record<string, unknown>>,
  env = process.env,
  packaged = true,
): boolean {
  const isSwitchedOn = !packaged && env.VMR_ENABLE_RC_BROWSER_STREAM === '1';
  if (isSwitchedOn && developerOverride(items, RC_BROWSER_STREAM_FLAG) === undefined) return true;
  return isFlagOn(items, RC_BROWSER_STREAM_FLAG);
}
