import type { WebContents } from 'electron';
import { within } from '../../util/within.ts';
import { liveFramesOf } from '../liveFrames.ts';
import {
  executeScriptInFrameIsolatedWorld,
  POPUP_GUARD_ISOLATED_WORLD_ID,
} from '../scripts/isolatedWorlds.ts';
import { isGuestOnBlankOrEmptyUrl } from '../urls/comparableOrigins.ts';

/** A frame that stands still never answers. */
const FLAG_TIMEOUT_MS = 1_000;

/** Tells the guard in all frames whether file inputs may be clicked: then no picker of the system opens. */
export async function syncPopupGuardIsolatedFlag(
  guest: WebContents,
  allow: boolean,
): Promise<void> {
  if (guest.isDestroyed() || isGuestOnBlankOrEmptyUrl(guest)) return;
  const code = `void (window.__wcvAllowInterceptedFileChooser = ${allow})`;
  const runs = liveFramesOf(guest).map((frame) =>
    executeScriptInFrameIsolatedWorld(frame, POPUP_GUARD_ISOLATED_WORLD_ID, [{ code }]),
  );
  await within(FLAG_TIMEOUT_MS, Promise.allSettled(runs));
}
