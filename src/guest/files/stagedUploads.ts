/**
 * Finds the files that an agent wants to upload. Agents can't name any other file of the user's disk: each must
 * have been staged in the uploads folder of their conversation, and is named by its path in there.
 */
import { lstatSync, realpathSync } from 'node:fs';
import { isAbsolute, join, relative, resolve } from 'node:path';
import { splitPathSegments } from '../downloads/sandboxFolder.ts';
import { scriptErr, type UploadRefusal } from './uploadResults.ts';
import {
  isPellwickPath,
  type ValidatedUploadsDir,
  validateBrainUploadsDir,
} from './uploadsFolder.ts';

const MAX_UPLOAD_FILE_BYTES = 50 * 1024 * 1024;
const MAX_UPLOAD_TOTAL_BYTES = 100 * 1024 * 1024;
export const MAX_UPLOAD_FILE_COUNT = 64;

/** The options of a request. Limits can only be lowered. */
export interface StagedUploadOptions {
  /**
   * If this is a string, the id in the folder's path must equal it. Other values are ignored.
   */
  expectedConversationId?: unknown;
  maxFileCount?: unknown;
  maxFileBytes?: unknown;
  maxTotalBytes?: unknown;
}

export interface StagedUploadMetadata {
  ok: true;
  /** Empty if no files were named. */
  realUploadsRoot: string;
  /**
   * In the order of the names. A file named twice is listed twice.
   */
  files: StagedFile[];
  totalBytes: number;
}

interface StagedFile {
  realPath: string;
  sizeBytes: number;
}

/** Checks the named files. Without any names it always succeeds, so that an input can be emptied. */
export function resolveStagedUploadFilesMetadata(
  folder: unknown,
  names: unknown,
  options: StagedUploadOptions,
): StagedUploadMetadata | UploadRefusal {
  // The helpers below report each refusal by throwing, and it becomes a result here. Unexpected
  // file system errors, such as a denied `lstatSync`, take the same way.
  try {
    return findStagedFiles(folder, names, options);
  } catch (error) {
    return scriptErr((error as Error).message);
  }
}

function findStagedFiles(
  folder: unknown,
  names: unknown,
  options: StagedUploadOptions,
): StagedUploadMetadata {
  if (!Array.isArray(names)) throw new Error('files must be an array of staged filenames');
  const maxCount = capOf(options.maxFileCount, MAX_UPLOAD_FILE_COUNT);
  const maxBytes = capOf(options.maxFileBytes, MAX_UPLOAD_FILE_BYTES);
  const maxTotal = capOf(options.maxTotalBytes, MAX_UPLOAD_TOTAL_BYTES);
  // Checked before the disk is touched, so a huge list costs no lookups.
  if (names.length > maxCount) {
    throw new Error(`Cannot attach more than ${maxCount} files in one call (got ${names.length})`);
  }
  const { expectedConversationId: id } = options;
  const expectedId = typeof id === 'string' ? id : undefined;
  let uploads: ValidatedUploadsDir;
  try {
    uploads = validateBrainUploadsDir(folder, expectedId);
  } catch (error) {
    // A bad folder matters only if a file is wanted from it.
    if (names.length > 0) throw error;
    return { ok: true, realUploadsRoot: '', files: [], totalBytes: 0 };
  }

  const files: StagedFile[] = [];
  let totalBytes = 0;
  // Stops at the first refused name, so there is no partial result. Repeated names add to the
  // total again: with the default limits, 40 MiB named three times gives 40, 80 and then 120 MiB,
  // which throws at the third.
  for (const name of names) {
    const file = findStagedFile(uploads, name, maxBytes);
    totalBytes += file.sizeBytes;
    if (totalBytes > maxTotal) {
      throw new Error(
        `Combined upload size (${totalBytes} bytes) exceeds the ${maxTotal}-byte total limit`,
      );
    }
    files.push(file);
  }
  return { ok: true, realUploadsRoot: uploads.realUploadsDir, files, totalBytes };
}

/**
 * With a hard cap of 64, 10 gives 10 and 100 gives 64, while 0, -1, NaN and the string "10" all
 * give 64.
 */
const capOf = (given: unknown, hardCap: number) =>
  typeof given === 'number' && given > 0 ? Math.min(given, hardCap) : hardCap;

/**
 * Walks down from the uploads folder one segment at a time, then resolves the whole path and
 * checks where it ended up.
 */
function findStagedFile(
  uploads: ValidatedUploadsDir,
  givenName: unknown,
  maxBytes: number,
): StagedFile {
  const { normalized, realUploadsDir } = uploads;
  // Anything but a string becomes an empty name, which `segmentsOf` refuses.
  const name = typeof givenName === 'string' ? givenName.trim() : '';
  const segments = segmentsOf(name, uploads);
  const path = join(normalized, ...segments);
  let sizeBytes = 0;
  let level = normalized;
  // One `lstatSync` of the full path would report a link only in the last segment and silently
  // follow links in the folders before it. For `sub/b.txt`, first `sub` is checked and then
  // `sub/b.txt`.
  for (const [index, segment] of segments.entries()) {
    level = join(level, segment);
    const entry = lstatSync(level, { throwIfNoEntry: false });
    if (!entry) {
      throw new Error(
        `File "${name}" is not staged in browser_sandbox/uploads ("${normalized}"). Do not retry with host paths or read_file; call report_browser_outcome (BLOCKED) asking the caller agent to copy/write the file to "${path}" and resume`,
      );
    }
    if (entry.isSymbolicLink()) {
      throw new Error(`Symbolic link "${name}" is not allowed in browser_sandbox/uploads`);
    }
    const isLast = index === segments.length - 1;
    if (!isLast && !entry.isDirectory()) {
      throw new Error(`Upload path "${name}" traverses non-directory segment "${segment}"`);
    }
    if (isLast && !entry.isFile()) throw new Error(`Upload path "${name}" is not a regular file`);
    // Folder sizes are overwritten on the way down, so after the loop this is the size of the
    // file. There is at least one segment, as `segmentsOf` refuses names without any.
    sizeBytes = entry.size;
  }
  if (sizeBytes > maxBytes) {
    const cap = maxBytes === MAX_UPLOAD_FILE_BYTES ? '50 MiB' : `${maxBytes}-byte`;
    throw new Error(`Upload file "${name}" is ${sizeBytes} bytes, exceeding the ${cap} limit`);
  }

  // Chromium reads the file later by this path, and a link may have been put in its way meanwhile.
  const realPath = realPathOf(path, name);
  // Looks again at the resolved path, since the walk above saw the disk at an earlier moment. The
  // entry may be gone by now, hence the optional access below.
  const entry = lstatSync(realPath, { throwIfNoEntry: false });
  const isStaged =
    isInside(relative(realUploadsDir, realPath)) &&
    !isPellwickPath(realPath) &&
    entry?.isFile() &&
    entry.size <= maxBytes;
  if (!isStaged) throw new Error(`Upload file "${name}" resolves outside browser_sandbox/uploads`);
  return { realPath, sizeBytes };
}

function realPathOf(path: string, name: string): string {
  try {
    return realpathSync(path);
  } catch {
    // The file can vanish after the walk. The agent then reads the name that it gave instead of
    // the system's error.
    throw new Error(`Failed to resolve realpath for "${name}"`);
  }
}

/** The path segments from the uploads folder to the named file. */
function segmentsOf(name: string, { normalized, realUploadsDir }: ValidatedUploadsDir): string[] {
  if (!name) {
    throw new Error(
      'Each staged upload file path must be a non-empty filename string inside browser_sandbox/uploads/',
    );
  }
  if (name.includes('\0')) throw new Error('Upload file path must not contain NUL bytes');
  // Node doesn't expand `~`, so such a name would otherwise be searched for as a folder called `~`
  // among the staged files.
  if (/^(~|file:)/i.test(name)) {
    throw new Error(
      `External host path "${name}" is sandbox-blocked; stage the file in "${normalized}/<filename>" and pass "<filename>"`,
    );
  }
  // Must come before `resolve` below, which would turn `/x/sub/../a.txt` into `/x/a.txt` and hide
  // the dots.
  if (splitPathSegments(name).includes('..')) {
    throw new Error(
      `Path traversal ("..") in "${name}" is forbidden; stage files directly inside "${normalized}/<filename>"`,
    );
  }
  const path = isAbsolute(name)
    ? [normalized, realUploadsDir].map((folder) => relative(folder, resolve(name))).find(isInside)
    : name
        .replaceAll('\\', '/')
        .replace(/^(\.\/)+/, '')
        .replace(/^(browser_sandbox\/)?uploads\//, '');
  // Only an absolute name that lies in neither form of the folder gets here.
  if (path === undefined) {
    throw new Error(
      `Host path "${name}" is outside browser_sandbox/uploads ("${normalized}") and is sandbox-blocked against file exfiltration; do not retry with host paths or read_file — ask the caller agent to copy/write the file to "${normalized}/<filename>" and pass "<filename>"`,
    );
  }
  const segments = splitPathSegments(path);
  // `uploads/` has nothing left once its prefix is removed.
  if (segments.length === 0 || segments.includes('.')) {
    throw new Error(
      `Invalid staged upload filename "${name}"; pass a filename inside "${normalized}/"`,
    );
  }
  return segments;
}

/** Whether a relative path stays within its folder. Refuses names that merely begin with two dots, too. */
const isInside = (path: string) => path !== '' && !path.startsWith('..') && !isAbsolute(path);
