import { interruptionLimit } from '../../windows/interruptions.ts';

export const MIN_EXTERNAL_LAUNCH_INTERVAL_MS = 1_000;
export const EXTERNAL_LAUNCH_DEDUPE_WINDOW_MS = 5_000;

/** Opens an address in the system browser. False if that is refused, as too soon or as a repetition. */
export type ExternalLaunchDispatcher = (url: string, currentTime?: number) => boolean;

/** Launches aren't awaited, and a failed one counts like any other. */
export function createExternalLaunchDispatcher(
  openExternal: (url: string) => unknown,
  now: () => number,
  isUserInControl: () => boolean,
): ExternalLaunchDispatcher {
  const mayOpenUnasked = interruptionLimit();
  let lastLaunchMs = 0;
  const recentLaunchMsByUrl = new Map<string, number>();
  const record = (key: string, time: number) => {
    lastLaunchMs = time;
    recentLaunchMsByUrl.set(key, time);
  };
  return (url, currentTime = now()) => {
    // Two spellings of one address are the same launch.
    const key = URL.parse(url)?.href ?? url.trim();
    if (currentTime < lastLaunchMs) {
      // The clock was set back: begin anew, without a gap to slip through.
      recentLaunchMsByUrl.clear();
      record(key, currentTime);
      return false;
    }
    if (lastLaunchMs > 0 && currentTime - lastLaunchMs < MIN_EXTERNAL_LAUNCH_INTERVAL_MS) {
      return false;
    }
    for (const [known, time] of recentLaunchMsByUrl) {
      if (currentTime - time >= EXTERNAL_LAUNCH_DEDUPE_WINDOW_MS) recentLaunchMsByUrl.delete(known);
    }
    if (recentLaunchMsByUrl.has(key)) return false;
    // A user clicks for each address. An agent's page needs no click, and a remote viewer's click isn't the user's.
    if (!isUserInControl() && !mayOpenUnasked()) return false;
    record(key, currentTime);
    Promise.try(openExternal, url).catch(() => {});
    return true;
  };
}
