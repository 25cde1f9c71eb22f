/**
 * Tells which guests download for an agent. A guest is armed while the Hub page has set an agent's download folder for
 * it. Once an agent has released a guest, a tombstone lets the guest's downloads count as the agent's for a while.
 */
import type { WebContents } from 'electron';
import { isValidWebContentsId, notifyGuestAgentControlArmed } from '../agentControl.ts';
import { GuestParts } from '../guestParts.ts';
import { validateBrainDownloadsDir } from './sandboxFolder.ts';

/** How long after an agent has released a guest the guest's downloads still count as the agent's. */
export const AGENT_CONTROL_TOMBSTONE_TTL_MS = 60_000;

/** Until when each released guest's downloads count as the agent's. Kept after the guest's end, as some come late. */
const agentControlTombstoneUntilByWcId = new Map<number, number>();
const marksOf = new GuestParts(({ id }): AgentMarks => ({ dispose: () => forgetAgentMarks(id) }));

interface AgentMarks {
  /** The agent's folder, where the guest's downloads go. */
  folder?: string;
  /** Set while the Hub page says that an agent drives the guest. */
  isControlled?: true;
  dispose(): void;
}

/** Sets or clears the agent's folder for a guest's downloads. Returns its normalised path; throws if it isn't allowed. */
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

/** The agent's folder where the guest's downloads go, while there is one. */
export const getArmedGuestDownloadDirectory = (guestId: number) => marksOf.find(guestId)?.folder;

/** Notes whether an agent drives the guest, as the Hub page says. False for invalid arguments. */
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

/** Whether the Hub page says that an agent drives the guest. */
export const isGuestMarkedAgentControlled = (guestId: number) =>
  marksOf.find(guestId)?.isControlled ?? false;

/** Notes that an agent releases the guest now. */
export function recordAgentControlTombstone(guestId: number, now = performance.now()): void {
  if (!isValidWebContentsId(guestId)) return;
  agentControlTombstoneUntilByWcId.set(guestId, now + AGENT_CONTROL_TOMBSTONE_TTL_MS);
}

/** When an agent last released the guest, if the guest's downloads still count as the agent's. */
export function getAgentControlReleasedAtMs(guestId: number, now = performance.now()) {
  for (const [id, until] of agentControlTombstoneUntilByWcId) {
    if (until <= now) agentControlTombstoneUntilByWcId.delete(id);
  }
  const until = agentControlTombstoneUntilByWcId.get(guestId);
  return until === undefined ? undefined : until - AGENT_CONTROL_TOMBSTONE_TTL_MS;
}

/** Takes the guest's folder and mark away, as the agent has left it. */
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
