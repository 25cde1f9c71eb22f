import { clampVideoSlots } from '../desktopHost/viewerProtocol.ts';
import { developerValue } from '../store/flags.ts';

const MAX_PREVIEW_SLOTS_KEY = 'computer.maxPreviewSlots';

/** How many of the agents' windows a viewer can see at once. */
export function resolveMaxPreviewSlots(
  items: Readonly<Record<string, unknown>>,
  env: NodeJS.ProcessEnv,
  isPackaged: boolean,
): number {
  if (!isPackaged && env.VMR_MAX_PREVIEW_SLOTS) return clampVideoSlots(env.VMR_MAX_PREVIEW_SLOTS);
  const stored = items[MAX_PREVIEW_SLOTS_KEY];
  if (typeof stored === 'string' && stored.trim()) return clampVideoSlots(parsed(stored));
  return clampVideoSlots(developerValue(items, MAX_PREVIEW_SLOTS_KEY));
}

/** Hub pages store their settings as JSON. */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
