import type { WebContents } from 'electron';
import { within } from '../../util/within.ts';
import { liveFramesOf } from '../liveFrames.ts';
import { POPUP_GUARD_ISOLATED_WORLD_ID, runInFrame } from '../scripts/isolatedWorlds.ts';
import { isGuestOnBlankOrEmptyUrl } from '../urls/comparableOrigins.ts';

/** How long to wait for frames. One whose renderer process hangs never answers. */
const FLAG_TIMEOUT_MS = 1_000;

/**
 * Tells the popup guard in all frames whether clicks on file inputs may pass: only while choosers are
 * intercepted.
 */
export async function syncPopupGuardIsolatedFlag(
  guest: WebContents,
  allow: boolean,
): Promise<void> {
  if (guest.isDestroyed() || isGuestOnBlankOrEmptyUrl(guest)) return;
  const code = `void (window.__wcvAllowInterceptedFileChooser = ${allow})`;
  const run = { worldId: POPUP_GUARD_ISOLATED_WORLD_ID, scripts: [{ code }] };
  const runs = liveFramesOf(guest).map((frame) => runInFrame(frame, run));
  await within(FLAG_TIMEOUT_MS, Promise.allSettled(runs));
}
