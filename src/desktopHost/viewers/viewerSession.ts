import { atMostInAnySecond } from '../../util/perSecond.ts';
import type { PreviewStream } from '../preview/previewStream.ts';

/** How often in any second a viewer may ask for what costs others work. */
const MAX_ASKS_PER_SECOND = 4;

/** A video track of a session. */
interface VideoSlot {
  /** Empty: it carries nothing. */
  streamId: string;
  /** Until a picture comes that stands alone, nothing is sent. */
  awaitingKey: boolean;
}

interface ViewerSessionOptions {
  id: string;
  /** Of the video tracks, in order. */
  mids: string[];
  expiresAtMs: number;
  /** A device elsewhere, which sees one conversation's agents only. Absent: this machine's own pane. */
  remote?: { root: string; deviceId: string };
}

/** One viewer, and what each of its video tracks shows. */
export class ViewerSession {
  readonly id: string;
  readonly mids: readonly string[];
  readonly remote: ViewerSessionOptions['remote'];
  readonly slots: readonly VideoSlot[];
  readonly mayAskForKeyframe = atMostInAnySecond(MAX_ASKS_PER_SECOND);
  readonly mayReportLoss = atMostInAnySecond(MAX_ASKS_PER_SECOND);
  readonly mayControl = atMostInAnySecond(MAX_ASKS_PER_SECOND);
  expiresAtMs: number;
  /** It takes messages. */
  isOpen = false;

  constructor({ id, mids, expiresAtMs, remote }: ViewerSessionOptions) {
    this.id = id;
    this.mids = mids;
    this.remote = remote;
    this.expiresAtMs = expiresAtMs;
    this.slots = mids.map(() => ({ streamId: '', awaitingKey: true }));
  }

  /** Whether something of that conversation is for this viewer. */
  mayKnow(root: string): boolean {
    return !this.remote || this.remote.root === root;
  }

  /** The viewer gets nothing of it now. */
  isGated({ remoteGated }: PreviewStream): boolean {
    return this.remote !== undefined && remoteGated;
  }

  /** The track that carries the stream, or -1. */
  slotOf(streamId: string): number {
    return this.slots.findIndex((slot) => slot.streamId === streamId);
  }

  /** Gives each track its stream. Returns whether one got another. */
  assign(streams: readonly PreviewStream[]): boolean {
    const chosen = this.remote ? this.#packed(streams) : this.#inPlace(streams);
    let hasNew = false;
    for (const [index, slot] of this.slots.entries()) {
      const streamId = chosen[index] ?? '';
      if (slot.streamId === streamId) continue;
      Object.assign(slot, { streamId, awaitingKey: true });
      hasNew ||= streamId !== '';
    }
    return hasNew;
  }

  #inPlace(streams: readonly PreviewStream[]): (string | undefined)[] {
    return this.slots.map((_, index) => streams.find(({ slot }) => slot === index)?.streamId);
  }

  /** A remote viewer has few tracks: none stays empty, and none changes without need. */
  #packed(streams: readonly PreviewStream[]): (string | undefined)[] {
    const waiting = streams
      .filter(({ mode, root }) => mode === 'window' && this.mayKnow(root))
      .sort((a, b) => a.slot - b.slot)
      .map(({ streamId }) => streamId);
    const kept = this.slots.map(({ streamId }) => {
      const index = waiting.indexOf(streamId);
      return index < 0 ? undefined : waiting.splice(index, 1)[0];
    });
    return kept.map((streamId) => streamId ?? waiting.shift());
  }
}
