/**
 * Finds the path that a download is saved to. Electron opens a dialog of its own unless it gets one while the
 * download's event runs, so everything here is synchronous.
 */
import { lstatSync, mkdirSync, mkdtempSync, realpathSync, rmdirSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { app } from 'electron';
import {
  buildCollisionFilename,
  sanitizeDownloadFilename,
  sanitizeHumanDownloadFilename,
} from './fileNames.ts';
import { readConfiguredHumanDownloadsDir } from './humanFolder.ts';
import { assertTrailingSandboxSegments, validateBrainDownloadsDir } from './sandboxFolder.ts';

export interface DownloadSaveTarget {
  savePath: string;
  /** To be called when the download is over: until then no other download gets the path. */
  release(): void;
}

const MAX_NUMBERED_NAMES = 999;

/** Paths of downloads under way, whose files may not be there yet. */
const inFlightReservedPaths = new Set<string>();

/**
 * A free path in the agent's folder if `armedDir` is set, else in the user's. Null if there is none: an agent's
 * download never falls back to the user's folders.
 */
export function resolveSynchronousDownloadTarget(
  armedDir: string | undefined,
  rawFilename: string,
): DownloadSaveTarget | null {
  return armedDir === undefined
    ? resolveDefaultDownloadTarget(rawFilename)
    : resolveArmedDownloadTarget(armedDir, rawFilename);
}

function resolveArmedDownloadTarget(
  armedDir: string,
  rawFilename: string,
): DownloadSaveTarget | null {
  try {
    const folder = validateBrainDownloadsDir(armedDir);
    const expected = assertTrailingSandboxSegments(folder);
    mkdirSync(folder, { recursive: true });
    // Checked again now that every level exists: none may be a link.
    validateBrainDownloadsDir(folder);
    const canonicalFolder = realpathSync(folder);
    assertTrailingSandboxSegments(canonicalFolder, expected);
    return allocateCollisionFreeSavePath(folder, canonicalFolder, rawFilename, true);
  } catch {
    return null;
  }
}

/** Whether the path of an agent's download can still be used, a while after it was chosen. */
export function isStillFree(savePath: string): boolean {
  try {
    validateBrainDownloadsDir(dirname(savePath));
    return !exists(savePath);
  } catch {
    return false;
  }
}

function resolveDefaultDownloadTarget(rawFilename: string): DownloadSaveTarget | null {
  for (const find of [configuredFolder, systemFolder, privateTemporaryFolder]) {
    try {
      const found = find();
      if (!found || !statSync(found).isDirectory()) continue;
      // Without a separator at its end, which the user may have written.
      const folder = resolve(found);
      requireWritable(folder);
      return allocateCollisionFreeSavePath(folder, realpathSync(folder), rawFilename, false);
    } catch {
      // The next folder may do.
    }
  }
  return null;
}

/** Throws unless files can be made in the folder. Permissions alone don't tell: the disk may be read-only. */
const requireWritable = (folder: string) => rmdirSync(mkdtempSync(join(folder, '.download-')));

/** Never created, since it may lie on a disk that isn't connected now. */
const configuredFolder = () => readConfiguredHumanDownloadsDir();

function systemFolder(): string {
  const folder = app.getPath('downloads');
  mkdirSync(folder, { recursive: true });
  return folder;
}

/** Other users can write to the folder around this one, so its owner is checked. */
function privateTemporaryFolder(): string | undefined {
  const userId = process.getuid?.();
  const suffix = userId === undefined ? '' : `-${userId}`;
  const folder = join(tmpdir(), `quorvane-browser-downloads${suffix}`);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const entry = lstatSync(folder);
  const isOwn = userId === undefined || entry.uid === userId;
  return entry.isDirectory() && isOwn ? folder : undefined;
}

/** Throws when no name is free. */
function allocateCollisionFreeSavePath(
  folder: string,
  canonicalFolder: string,
  rawFilename: string,
  isAgentDownload: boolean,
): DownloadSaveTarget {
  for (const name of namesFor(rawFilename, isAgentDownload)) {
    const savePath = join(folder, name);
    const canonicalPath = join(canonicalFolder, name);
    if (dirname(savePath) !== folder || dirname(canonicalPath) !== canonicalFolder) {
      throw new Error(`Resolved download path escaped directory: ${savePath}`);
    }
    const reservation = reservationKey(canonicalPath);
    if (inFlightReservedPaths.has(reservation) || exists(savePath) || exists(canonicalPath)) {
      continue;
    }
    inFlightReservedPaths.add(reservation);
    let isHeld = true;
    const release = () => {
      if (isHeld) inFlightReservedPaths.delete(reservation);
      isHeld = false;
    };
    return { savePath, release };
  }
  throw new Error('Exhausted download filename collision attempts');
}

function* namesFor(rawFilename: string, isAgentDownload: boolean): Generator<string> {
  const sanitize = isAgentDownload ? sanitizeDownloadFilename : sanitizeHumanDownloadFilename;
  const name = sanitize(rawFilename);
  yield name;
  for (let count = 1; count <= MAX_NUMBERED_NAMES; count++) {
    yield buildCollisionFilename(name, count, isAgentDownload);
  }
  yield buildCollisionFilename(name, Date.now(), isAgentDownload);
}

/** True for a broken symbolic link, too, since writing would follow it. */
const exists = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined;

/** One key for all paths of the same file: on macOS and Windows names may differ in case or composition. */
export function reservationKey(path: string, platform = process.platform): string {
  const isExact = platform !== 'darwin' && platform !== 'win32';
  return isExact ? path : path.normalize('NFC').toLowerCase();
}
