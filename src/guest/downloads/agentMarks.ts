/** Knows whose a guest's downloads are: its armed folder, the Hub page's mark, and what was before. */
import type { WebContents } from 'electron';
import { isValidWebContentsId, notifyGuestAgentControlArmed } from '../agentControl.ts';
import { GuestParts } from '../guestParts.ts';
import { validateBrainDownloadsDir } from './sandboxFolder.ts';

/** After a guest was let go, its late downloads still count as the agent's. */
export const AGENT_CONTROL_TOMBSTONE_TTL_MS = 60_000;

/** Outlasts its guest, whose downloads may come late. */
const agentControlTombstoneUntilByWcId = new Map<number, number>();
const marksOf = new GuestParts(({ id }): AgentMarks => ({ dispose: () => forgetAgentMarks(id) }));

interface AgentMarks {
  /** The agent's own folder, where the guest's downloads go. */
  folder?: string;
  /** The Hub page's word. */
  isControlled?: true;
  dispose(): void;
}

/** Null clears. Returns the normalised folder, or throws a refusal that leaves all as it was. */
export function setGuestDownloadDirectory(guest: WebContents, folder: string | null) {
  const { id } = guest;
  if (!isValidWebContentsId(id)) {
    throw new Error('Invalid guest WebContents for download directory');
  }
  if (folder === null) {
    release(id, 'folder');
    return null;
  }
  const path = validateBrainDownloadsDir(folder);
  marksOf.of(guest).folder = path;
  notifyGuestAgentControlArmed(id);
  return path;
}

export const getArmedGuestDownloadDirectory = (guestId: number) => marksOf.find(guestId)?.folder;

/** The Hub page's mark on a guest that the agent drives. False for arguments that make no sense. */
export function setGuestAgentControlled(guest: WebContents, active: boolean): boolean {
  const { id } = guest;
  if (!isValidWebContentsId(id) || typeof active !== 'boolean') return false;
  if (active) {
    marksOf.of(guest).isControlled = true;
    notifyGuestAgentControlArmed(id);
  } else {
    release(id, 'isControlled');
  }
  return true;
}

export const isGuestMarkedAgentControlled = (guestId: number) =>
  marksOf.find(guestId)?.isControlled ?? false;

export function recordAgentControlTombstone(guestId: number, now = performance.now()): void {
  if (!isValidWebContentsId(guestId)) return;
  agentControlTombstoneUntilByWcId.set(guestId, now + AGENT_CONTROL_TOMBSTONE_TTL_MS);
}

/** When the guest was last let go, if its late downloads still count as the agent's. */
export function getAgentControlReleasedAtMs(guestId: number, now = performance.now()) {
  for (const [id, until] of agentControlTombstoneUntilByWcId) {
    if (until <= now) agentControlTombstoneUntilByWcId.delete(id);
  }
  const until = agentControlTombstoneUntilByWcId.get(guestId);
  return until === undefined ? undefined : until - AGENT_CONTROL_TOMBSTONE_TTL_MS;
}

export function forgetAgentMarks(guestId: number): void {
  release(guestId, 'folder');
  release(guestId, 'isControlled');
}

function release(guestId: number, mark: 'folder' | 'isControlled'): void {
  const marks = marksOf.find(guestId);
  if (!marks?.[mark]) return;
  delete marks[mark];
  recordAgentControlTombstone(guestId);
}
