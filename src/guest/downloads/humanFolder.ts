/** The folder that the user chose for their own downloads; it needn't exist. */
export function readConfiguredHumanDownloadsDir(_userDataDir?: string): string | undefined {
  return undefined;
}
