import { clampVideoSlots } from '../desktopHost/viewers/viewerProtocol.ts';
import { developerValue } from '../store/flags.ts';
import { parseJson } from '../util/parseJson.ts';

const MAX_PREVIEW_SLOTS_KEY = 'computer.maxPreviewSlots';

/** How many of the agents' windows a viewer can see at once. */
export function resolveMaxPreviewSlots(
  items: Readonly<Record<string, unknown>>,
  env: NodeJS.ProcessEnv,
  isPackaged: boolean,
): number {
  if (!isPackaged && env.VMR_MAX_PREVIEW_SLOTS) return clampVideoSlots(env.VMR_MAX_PREVIEW_SLOTS);
  const stored = items[MAX_PREVIEW_SLOTS_KEY];
  if (typeof stored === 'string' && stored.trim()) {
    // Hub pages store their settings as JSON.
    return clampVideoSlots(parseJson(stored) ?? stored);
  }
  return clampVideoSlots(developerValue(items, MAX_PREVIEW_SLOTS_KEY));
}
