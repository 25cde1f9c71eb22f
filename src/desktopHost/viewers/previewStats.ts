/*
 * Sums the frames and payload bytes of each stream id until takeLine joins them with the sessions'
 * pairs and the streams' states, then starts from zero. No time is measured here, so the
 * per-second figures hold only if a line is taken once a second.
 */
import type { PreviewStream } from '../preview/previewStream.ts';
import type { PreviewSession } from './previewSession.ts';
import type { RtcSessionStats } from './rtcTransport.ts';
import { slotMid } from './viewerProtocol.ts';

/** Counts the frames that were sent, for one line in the log each second. */
export class PreviewStats {
  readonly #sent = new Map<string, { units: number; bytes: number }>();

  count(streamId: string, bytes: number): void {
    const sent = this.#sent.get(streamId) ?? { units: 0, bytes: 0 };
    this.#sent.set(streamId, { units: sent.units + 1, bytes: sent.bytes + bytes });
  }

  /** The line about the time since the last call. */
  takeLine(
    sessions: readonly PreviewSession[],
    streams: readonly PreviewStream[],
    stats: readonly RtcSessionStats[],
  ): string {
    const pairs = sessions.map(({ id, remote }) => {
      const pair = stats.find(({ sessionId }) => sessionId === id)?.pair ?? 'none';
      return `${remote ? 'remote' : 'local'}:${pair}`;
    });
    const sent = streams.map(({ slot, streamId, state }) => {
      const { units = 0, bytes = 0 } = this.#sent.get(streamId) ?? {};
      // 125,000 bytes are 1,000,000 bits, shown as 1000kbps.
      const kilobits = Math.round((bytes * 8) / 1000);
      return `${slotMid(slot)}:${streamId}:${state}:${units}au/s:${kilobits}kbps`;
    });
    // Clearing also forgets streams that have ended, so ids don't pile up.
    this.#sent.clear();
    return `preview stats sessions=${sessions.length} pairs=[${pairs}] streams=[${sent.join(' ')}]`;
  }
}
