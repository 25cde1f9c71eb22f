/** Folders that an agent's downloads may go to, recognised by the end of their path. */
import { lstatSync } from 'node:fs';
import { dirname, isAbsolute, resolve } from 'node:path';

export interface SandboxFolderMatch {
  /** The agent conversation that the folder belongs to. */
  rillowId: string;
  kind: 'sandbox-downloads' | 'scratch';
  /** From `brain` down to the folder itself. */
  hierarchyDirs: string[];
}

/** Placeholder for the conversation's id in `SANDBOX_TAILS`. */
const RILLOW = '<rillowId>';
const SANDBOX_TAILS = [
  { kind: 'sandbox-downloads', names: ['brain', RILLOW, 'browser_sandbox', 'downloads'] },
  { kind: 'scratch', names: ['brain', RILLOW, 'scratch'] },
] as const;

export const SAFE_RILLOW_ID_RE = /^(?!\.{1,2}$)[\w.-]+$/;

/** The folder's normalised path. Throws a text for the Hub page if an agent may not download there. */
export function validateBrainDownloadsDir(folder: unknown): string {
  if (typeof folder !== 'string' || !folder) {
    throw new Error('brainDownloadsDir must be a non-empty string');
  }
  if (folder.includes('\0')) throw new Error('brainDownloadsDir must not contain NUL bytes');
  if (!isAbsolute(folder)) {
    throw new Error(`brainDownloadsDir must be an absolute path: "${folder}"`);
  }
  // Before normalising, which would hide them.
  if (splitPathSegments(folder).some((segment) => segment === '.' || segment === '..')) {
    throw new Error(`brainDownloadsDir must not contain relative traversal segments: "${folder}"`);
  }
  const path = resolve(folder);
  for (const level of assertTrailingSandboxSegments(path).hierarchyDirs) {
    // Missing levels are made when the first download comes.
    const entry = lstatSync(level, { throwIfNoEntry: false });
    if (entry?.isSymbolicLink()) {
      throw new Error(`brainDownloadsDir rejects symbolic link segment: "${level}"`);
    }
    if (entry && !entry.isDirectory()) {
      throw new Error(`brainDownloadsDir segment is not a directory: "${level}"`);
    }
  }
  return path;
}

/** Reads what the end of the path says. Throws if it is no agent's folder, or not the expected one. */
export function assertTrailingSandboxSegments(
  path: string,
  expected?: Pick<SandboxFolderMatch, 'rillowId' | 'kind'>,
): SandboxFolderMatch {
  const segments = splitPathSegments(path);
  for (const { kind, names } of SANDBOX_TAILS) {
    const tail = segments.slice(-names.length);
    if (!names.every((name, index) => name === RILLOW || name === tail[index])) continue;
    const rillowId = tail[names.indexOf(RILLOW)] as string;
    const isExpected = !expected || (expected.kind === kind && expected.rillowId === rillowId);
    if (!SAFE_RILLOW_ID_RE.test(rillowId) || !isExpected) break;
    const hierarchyDirs = [path];
    while (hierarchyDirs.length < names.length) {
      hierarchyDirs.unshift(dirname(hierarchyDirs[0] as string));
    }
    return { rillowId, kind, hierarchyDirs };
  }
  const endings = SANDBOX_TAILS.map(({ names }) => names.join('/')).join(' or ');
  throw new Error(`Invalid brainDownloadsDir "${path}": path must end with ${endings}`);
}

export const splitPathSegments = (path: string) => path.split(/[/\\]+/).filter(Boolean);
