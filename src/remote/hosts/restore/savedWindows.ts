import { readFileSync } from 'node:fs';
import { isRecord } from '../../../util/isRecord.ts';
import { replaceFileSync } from '../../../util/replaceFile.ts';
import { parseWindowState, type WindowState } from '../../../windows/windowGeometry.ts';
import { parseSshDestination } from '../../destination.ts';
import { type NamedHost, uniqueHosts } from '../namedHost.ts';

/** Format of the file. Files of other versions are ignored. */
const FILE_VERSION = 1;
/** SSH windows that are reopened at most, whatever the file says. */
const MAX_RESTORED_WINDOWS = 20;
/** Starts in a row at which a window can't be reopened before it is forgotten. */
export const MAX_CHECK_MISSES = 3;

/** An SSH window to reopen at the next start. */
export interface SavedSshWindow extends NamedHost {
  bounds?: WindowState;
  /** Starts in a row at which the window couldn't be reopened. */
  misses?: number;
}

/** Reads the windows to reopen. The one that had the focus last is at the end. Empty if the file can't be read. */
export function readSavedWindows(file: string): SavedSshWindow[] {
  let saved: unknown;
  try {
    saved = JSON.parse(readFileSync(file, 'utf8'));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
      console.warn('[SSH] Could not read the SSH windows to reopen:', error);
    }
    return [];
  }
  if (isRecord(saved) && saved.version === FILE_VERSION && Array.isArray(saved.windows)) {
    return latest(saved.windows.flatMap(toSavedWindow));
  }
  console.warn(`[SSH] Ignoring ${file}: not a list of SSH windows.`);
  return [];
}

/** Writes the list synchronously, as a quit may follow at once. A crash leaves the old file or the new one. */
export function writeSavedWindows(file: string, windows: readonly SavedSshWindow[]): void {
  const text = JSON.stringify({ version: FILE_VERSION, windows: latest(windows) }, null, 2);
  try {
    replaceFileSync(file, text, { mode: 0o600 });
  } catch (error) {
    console.warn('[SSH] Could not save the open SSH windows:', error);
  }
}

/** Keeps the last window of each host and config file, up to the limit. */
const latest = (windows: readonly SavedSshWindow[]) =>
  uniqueHosts(windows.toReversed()).slice(0, MAX_RESTORED_WINDOWS).toReversed();

function toSavedWindow(entry: unknown): SavedSshWindow[] {
  if (!isRecord(entry) || typeof entry.host !== 'string') return [];
  const { configFile, bounds, misses } = entry;
  if ('configFile' in entry && typeof configFile !== 'string') return [];
  const host = entry.host.trim();
  try {
    parseSshDestination(host);
  } catch {
    return [];
  }
  const isMissed =
    Number.isInteger(misses) && Number(misses) > 0 && Number(misses) < MAX_CHECK_MISSES;
  return [
    {
      host,
      ...(typeof configFile === 'string' && { configFile }),
      ...(isRecord(bounds) && { bounds: parseWindowState(bounds) }),
      ...(isMissed && { misses: Number(misses) }),
    },
  ];
}
