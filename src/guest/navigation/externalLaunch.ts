export const MIN_EXTERNAL_LAUNCH_INTERVAL_MS = 1_000;
export const EXTERNAL_LAUNCH_DEDUPE_WINDOW_MS = 5_000;

/** Opens an address in the system browser; false when it was too soon, or the same again. */
export type ExternalLaunchDispatcher = (url: string, currentTime?: number) => boolean;

export function createExternalLaunchDispatcher(
  _openExternal: (url: string) => unknown,
  _now: () => number,
): ExternalLaunchDispatcher {
  return () => false;
}
