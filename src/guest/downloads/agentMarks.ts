/** Knows whose a guest's downloads are: its armed folder, the Hub page's mark, and what was before. */
import type { WebContents } from 'electron';

/** After a guest was let go, its late downloads still count as the agent's. */
export const AGENT_CONTROL_TOMBSTONE_TTL_MS = 60_000;

/** Null clears. Returns the normalised folder, or throws a refusal. */
export function setGuestDownloadDirectory(
  _guest: WebContents,
  _folder: string | null,
): string | null {
  return null;
}
export const getArmedGuestDownloadDirectory = (_guestId: number): string | undefined => undefined;

export function setGuestAgentControlled(_guest: WebContents, _active: boolean): boolean {
  return false;
}
export const isGuestMarkedAgentControlled = (_guestId: number): boolean => false;

export function recordAgentControlTombstone(_guestId: number, _now = Date.now()): void {}
export function getAgentControlReleasedAtMs(
  _guestId: number,
  _now = Date.now(),
): number | undefined {
  return undefined;
}
