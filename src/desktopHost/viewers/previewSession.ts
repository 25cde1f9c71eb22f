import { atMostInAnySecond, atMostPerSecond } from '../../util/rateLimits.ts';
import type { PreviewStream } from '../preview/previewStream.ts';

/** Requests of each kind that a viewer may send within a second. */
const MAX_ASKS_PER_SECOND = 4;
/** Longer messages are read only a few times in a second: each can take a millisecond of the event loop. */
const SHORT_MESSAGE_CHARS = 1000;
const MAX_LONG_MESSAGES_PER_SECOND = 10;

/** How long a remote device may take to connect: without a limit it could keep others out for years. */
const CONNECT_TIMEOUT_MS = 60_000;

/** What a video track of a session carries. */
interface VideoSlot {
  /** Empty while the track carries nothing. */
  streamId: string;
  /** No frame is sent until the next keyframe. */
  awaitingKey: boolean;
}

interface PreviewSessionOptions {
  id: string;
  /** Names of the video tracks, in order. */
  mids: string[];
  expiresAtMs: number;
  /** A remote device, which sees only the agents of one conversation. Absent for a Hub page. */
  remote?: { root: string; deviceId: string };
}

/** One viewer, and what each of its video tracks shows. */
export class PreviewSession {
  readonly id: string;
  readonly mids: readonly string[];
  readonly remote: PreviewSessionOptions['remote'];
  readonly slots: readonly VideoSlot[];
  readonly mayAskForKeyframe = atMostInAnySecond(MAX_ASKS_PER_SECOND);
  readonly mayReportLoss = atMostInAnySecond(MAX_ASKS_PER_SECOND);
  readonly mayControl = atMostInAnySecond(MAX_ASKS_PER_SECOND);
  expiresAtMs: number;
  /** The viewer's data channel is open. */
  isOpen = false;
  readonly #createdAtMs = performance.now();
  readonly #mayReadLong = atMostPerSecond(MAX_LONG_MESSAGES_PER_SECOND);

  constructor({ id, mids, expiresAtMs, remote }: PreviewSessionOptions) {
    this.id = id;
    this.mids = mids;
    this.remote = remote;
    this.expiresAtMs = expiresAtMs;
    this.slots = mids.map(() => ({ streamId: '', awaitingKey: true }));
  }

  /** Why the session is over, if so. */
  get expiry(): string | undefined {
    const isLate = performance.now() - this.#createdAtMs > CONNECT_TIMEOUT_MS;
    if (this.remote && !this.isOpen && isLate) return 'never connected';
    if (this.expiresAtMs > Date.now()) return undefined;
    return this.remote ? 'deadline' : 'no renew';
  }

  /** Whether the viewer's message may be read. A short one always may, since it can be a Stop. */
  mayRead(message: string): boolean {
    return message.length <= SHORT_MESSAGE_CHARS || this.#mayReadLong();
  }

  /** Whether the viewer may know of the agents of that conversation. */
  mayKnow(root: string): boolean {
    return !this.remote || this.remote.root === root;
  }

  /** Whether the viewer gets no frames of the stream now. */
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

  /** A remote device may have few tracks: none stays empty, and none changes its stream without need. */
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
