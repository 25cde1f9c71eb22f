import type { DownloadItem } from 'electron';
import type { FinalState } from './trackedDownloads.ts';

/**
 * Follows a download of the engine. One that has broken off would wait there for somebody to resume it,
 * which nobody does: it ends.
 */
export function followItem(
  item: DownloadItem,
  onProgress: () => void,
  onEnd: (state: FinalState) => void,
): void {
  let isBroken = false;
  item.on('updated', (_event, state) => {
    if (state === 'progressing') return onProgress();
    isBroken = true;
    item.cancel();
  });
  item.once('done', (_event, state) => onEnd(isBroken ? 'interrupted' : state));
}
