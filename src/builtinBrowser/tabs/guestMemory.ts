import type { ProcessMetric } from 'electron';
import type { GuestProcess } from '../../guest/channels/guestHandlers.ts';

/**
 * The memory of each page in bytes, by the id of its web contents. Pages in one process are given equal
 * shares of its memory; pages that can't be measured are left out.
 */
export function computeGuestMemoryBytesByWebContentsId(
  guests: GuestProcess[],
  metrics: ProcessMetric[],
): Map<number, number> {
  const bytesByProcess = new Map<number, number>();
  for (const { pid, memory } of metrics) {
    const kilobytes = memory?.workingSetSize;
    if (pid > 0 && Number.isFinite(kilobytes) && kilobytes >= 0) {
      bytesByProcess.set(pid, Math.round(kilobytes * 1024));
    }
  }
  const processes = new Map<number, number | undefined>();
  for (const { webContentsId, pid } of guests) {
    if (!processes.has(webContentsId)) processes.set(webContentsId, pid);
  }
  const guestsByProcess = Map.groupBy(processes.keys(), (id) => processes.get(id));
  const result = new Map<number, number>();
  for (const [pid, ids] of guestsByProcess) {
    const bytes = pid === undefined ? undefined : bytesByProcess.get(pid);
    if (bytes === undefined) continue;
    for (const id of ids) result.set(id, Math.round(bytes / ids.length));
  }
  return result;
}
