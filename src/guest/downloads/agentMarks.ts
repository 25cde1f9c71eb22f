/** Knows whose a guest's downloads are: its armed folder, the Hub page's mark, and what was before. */
import type { WebContents } from 'electron';
import { isValidWebContentsId, notifyGuestAgentControlArmed } from '../agentControl.ts';
import { validateBrainDownloadsDir } from './sandboxFolder.ts';

/** After a guest was let go, its late downloads still count as the agent's. */
export const AGENT_CONTROL_TOMBSTONE_TTL_MS = 60_000;

const guestDownloadDirByWcId = new Map<number, string>();
const agentControlledGuestIds = new Set<number>();
const agentControlTombstoneUntilByWcId = new Map<number, number>();
const watchedGuests = new WeakSet<WebContents>();

/** Null clears. Returns the normalised folder, or throws a refusal that leaves all as it was. */
export function setGuestDownloadDirectory(guest: WebContents, folder: string | null) {
  const { id } = guest;
  if (!isValidWebContentsId(id)) {
    throw new Error('Invalid guest WebContents for download directory');
  }
  if (folder === null) {
    release(guestDownloadDirByWcId, id);
    return null;
  }
  const path = validateBrainDownloadsDir(folder);
  guestDownloadDirByWcId.set(id, path);
  assertControl(guest, id);
  return path;
}

export const getArmedGuestDownloadDirectory = (guestId: number) =>
  guestDownloadDirByWcId.get(guestId);

/** The Hub page's mark on a guest that the agent drives. False for arguments that make no sense. */
export function setGuestAgentControlled(guest: WebContents, active: boolean): boolean {
  const { id } = guest;
  if (!isValidWebContentsId(id) || typeof active !== 'boolean') return false;
  if (active) {
    agentControlledGuestIds.add(id);
    assertControl(guest, id);
  } else {
    release(agentControlledGuestIds, id);
  }
  return true;
}

export const isGuestMarkedAgentControlled = (guestId: number) =>
  agentControlledGuestIds.has(guestId);

export function recordAgentControlTombstone(guestId: number, now = Date.now()): void {
  if (!isValidWebContentsId(guestId)) return;
  agentControlTombstoneUntilByWcId.set(guestId, now + AGENT_CONTROL_TOMBSTONE_TTL_MS);
}

/** When the guest was last let go, if its late downloads still count as the agent's. */
export function getAgentControlReleasedAtMs(guestId: number, now = Date.now()) {
  for (const [id, until] of agentControlTombstoneUntilByWcId) {
    if (until <= now) agentControlTombstoneUntilByWcId.delete(id);
  }
  const until = agentControlTombstoneUntilByWcId.get(guestId);
  return until === undefined ? undefined : until - AGENT_CONTROL_TOMBSTONE_TTL_MS;
}

function assertControl(guest: WebContents, id: number): void {
  notifyGuestAgentControlArmed(id);
  if (watchedGuests.has(guest)) return;
  watchedGuests.add(guest);
  guest.once('destroyed', () => forgetAgentMarks(id));
}

export function forgetAgentMarks(guestId: number): void {
  release(guestDownloadDirByWcId, guestId);
  release(agentControlledGuestIds, guestId);
}

function release(marks: { delete(id: number): boolean }, id: number): void {
  if (marks.delete(id)) recordAgentControlTombstone(id);
}
