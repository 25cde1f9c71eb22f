/** The downloads that the Hub page knows of. Each answer is false when the page may not, or can't. */
export async function openTrackedWebviewDownload(
  _ownerId: number,
  _downloadId: string,
): Promise<boolean> {
  return false;
}
export const showTrackedWebviewDownloadInFolder = (
  _ownerId: number,
  _downloadId: string,
): boolean => false;
export const cancelTrackedWebviewDownload = (_ownerId: number, _downloadId: string): boolean =>
  false;
export const resolveTrackedWebviewDownload = (
  _ownerId: number,
  _downloadId: string,
  _approve: boolean,
): boolean => false;
