import type { FrameRecord } from '../preview/frameRecords.ts';
import type { PreviewStream } from '../preview/previewStream.ts';
import { FRAME_META_MIN_INTERVAL_MS, type FrameMeta, frameMeta } from './viewerProtocol.ts';

interface Latest {
  message: FrameMeta;
  /** The message without its time, to compare it with the next. */
  key: string;
  sentAtMs: number;
}

/** Keeps the latest `frame_meta` message of each stream, and says when viewers must get it. */
export class LatestFrameMeta {
  readonly #latest = new Map<string, Latest>();

  /** Returns the message for viewers. Nothing if they got the same one just now. */
  note(stream: PreviewStream, record: FrameRecord, colorIndex?: number): FrameMeta | undefined {
    const { streamId, appId, redactReason } = stream;
    const message = frameMeta(appId, record, redactReason, colorIndex);
    const key = JSON.stringify({ ...message, tsMs: 0 });
    const now = Date.now();
    const latest = this.#latest.get(streamId);
    if (latest?.key === key && now - latest.sentAtMs < FRAME_META_MIN_INTERVAL_MS) {
      // Viewers who join later get the newest message.
      latest.message = message;
      return undefined;
    }
    this.#latest.set(streamId, { message, key, sentAtMs: now });
    return message;
  }

  of(streamId: string): FrameMeta | undefined {
    return this.#latest.get(streamId)?.message;
  }

  /** Forgets all streams but these. */
  keep(streams: readonly PreviewStream[]): void {
    const running = new Set(streams.map(({ streamId }) => streamId));
    for (const id of this.#latest.keys()) if (!running.has(id)) this.#latest.delete(id);
  }
}
