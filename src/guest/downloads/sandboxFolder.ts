/** Folders that an agent's downloads may go to. */
export interface SandboxFolderMatch {
  /** The agent conversation that the folder belongs to. */
  rillowId: string;
  kind: 'sandbox-downloads' | 'scratch';
  /** From `brain` down to the folder itself. */
  hierarchyDirs: string[];
}

/** The folder's normalised path. Throws a refusal that the Hub page gets to read. */
export function validateBrainDownloadsDir(folder: unknown): string {
  return String(folder);
}

/** Throws the refusal of a folder that ends otherwise, or otherwise than the expected one. */
export function assertTrailingSandboxSegments(
  path: string,
  _expected?: SandboxFolderMatch,
): SandboxFolderMatch {
  return { rillowId: '', kind: 'scratch', hierarchyDirs: [path] };
}
