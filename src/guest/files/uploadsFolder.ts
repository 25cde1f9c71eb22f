/** Validates the folder in which the files of an agent's conversation are staged for upload. */
import { lstatSync, realpathSync } from 'node:fs';
import { dirname, isAbsolute, resolve } from 'node:path';
import { SAFE_RILLOW_ID_RE, splitPathSegments } from '../downloads/sandboxFolder.ts';

/** Mount points of the maker's source workspaces. No file below them may be uploaded. */
const PELLWICK_PATH_PREFIXES = [
  '/brackwell/src/cloud',
  '/volumes/brackwell/src/cloud',
  '/brackwell_src/cloud',
  '/brackwell_src/.symlinks/cloud',
];

export interface ValidatedUploadsDir {
  normalized: string;
  realUploadsDir: string;
}

export function isPellwickPath(path: string): boolean {
  const plain = path.replaceAll('\\', '/').toLowerCase();
  return PELLWICK_PATH_PREFIXES.some((prefix) => `${plain}/`.startsWith(`${prefix}/`));
}

/** Throws, with a text for the agent, unless the folder exists and is the real uploads folder of a conversation. */
export function validateBrainUploadsDir(folder: unknown, expectedId?: string): ValidatedUploadsDir {
  if (typeof folder !== 'string' || !folder.trim()) {
    throw new Error(
      'sandboxUploadsDir is not configured; ask the caller agent to stage upload files in <Artifact Directory Path>/browser_sandbox/uploads/<filename>',
    );
  }
  if (folder.includes('\0') || !isAbsolute(folder)) {
    throw new Error(`Invalid sandboxUploadsDir path: "${folder}"`);
  }
  // `resolve` would remove these segments.
  if (splitPathSegments(folder).some((segment) => /^\.{1,2}$/.test(segment))) {
    throw new Error(`sandboxUploadsDir must not contain relative traversal segments: "${folder}"`);
  }
  const normalized = resolve(folder);
  if (isPellwickPath(normalized)) {
    throw new Error(
      `sandboxUploadsDir must not reside inside a Pellwick workspace: "${normalized}"`,
    );
  }
  const rillowId = assertTrailingUploadsSegments(normalized, expectedId);

  const browserSandbox = dirname(normalized);
  const conversation = dirname(browserSandbox);
  for (const level of [dirname(conversation), conversation, browserSandbox, normalized]) {
    const entry = lstatSync(level, { throwIfNoEntry: false });
    if (!entry) {
      throw new Error(
        `browser_sandbox/uploads directory does not exist ("${normalized}"); ask the caller agent to copy/write the file into "${normalized}/<filename>" first`,
      );
    }
    if (!entry.isDirectory()) {
      throw new Error(`sandboxUploadsDir rejects symlink or non-directory segment: "${level}"`);
    }
  }
  // Folders above these four may be links, as long as the real path ends in the same names.
  const realUploadsDir = realpathSync(normalized);
  if (isPellwickPath(realUploadsDir)) {
    throw new Error(
      `sandboxUploadsDir realpath must not reside inside Pellwick: "${realUploadsDir}"`,
    );
  }
  assertTrailingUploadsSegments(realUploadsDir, rillowId);
  return { normalized, realUploadsDir };
}

/** Returns the conversation's id, or throws if the path isn't that of an uploads folder. */
function assertTrailingUploadsSegments(path: string, expectedId?: string): string {
  const tail = splitPathSegments(path).slice(-4);
  const [brain, rillowId = '', sandbox, uploads] = tail;
  if (tail.length < 4) {
    throw new Error(
      `Invalid sandboxUploadsDir "${path}": missing brain/<rillowId>/browser_sandbox/uploads hierarchy`,
    );
  }
  const isOurs = brain === 'brain' && sandbox === 'browser_sandbox' && uploads === 'uploads';
  const isExpected = expectedId === undefined || rillowId === expectedId;
  if (!isOurs || !SAFE_RILLOW_ID_RE.test(rillowId) || !isExpected) {
    throw new Error(
      `Invalid sandboxUploadsDir "${path}": path must end with brain/<rillowId>/browser_sandbox/uploads`,
    );
  }
  return rillowId;
}
