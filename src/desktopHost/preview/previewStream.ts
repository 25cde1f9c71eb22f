import { isDeepStrictEqual } from 'node:util';
import { REDACT_POLICY, REDACT_STARTING } from '../viewers/viewerProtocol.ts';
import {
  type FrameRecord,
  type FrameWindow,
  frameWindowOf,
  redactReasonOf,
} from './frameRecords.ts';

/** Black frames with which the helper begins to stream a window. They don't mean that it is hidden. */
const HELD_FRAMES = 3;
/** The helper's reason for these frames. */
const HELD = 'hold';

/** Limits of a stream's size and frame rate. */
export interface PreviewBudget {
  longEdgePx: number;
  fps: number;
}

/** What a stream shows. If any of this changes, another stream takes its place. */
export interface PreviewSource {
  key: string;
  mode: 'window' | 'display';
  /** Id of the app whose window is shown. Empty for the display. */
  appId: string;
  actorId: string;
  /** The conversation that the agent belongs to; may be empty. */
  root: string;
  /** Identifies the rules that say what the stream may show. */
  policyKey: string;
}

/** A stream that the helper sends now. */
export interface PreviewStream extends PreviewSource {
  streamId: string;
  /** The app that the helper found. */
  bundleId: string;
  slot: number;
  budget: PreviewBudget;
  /** The window that was asked for, or 0. */
  targetWindowId: number;
  /** When the stream began, by `performance.now()`. */
  startedAtMs: number;
  state: 'live' | 'minimized' | 'redacted';
  /** Always set while the state is `redacted`. */
  redactReason: string | undefined;
  window: FrameWindow | undefined;
  /** The user works in the window: the stream goes on although its agent is held back. */
  userControl: boolean;
  /** Remote devices get no frame of the stream. */
  remoteGated: boolean;
  /** How many black frames may still come that don't mean anything. */
  heldFrames: number;
}

type Picture = Pick<PreviewStream, 'state' | 'redactReason' | 'window' | 'heldFrames'>;

/** How a stream begins, and begins again when it moves to another window. */
export function initialState(reply: Record<string, unknown>): Picture {
  const isMinimized = reply.minimized === true;
  return {
    state: isMinimized ? 'minimized' : 'redacted',
    redactReason: isMinimized ? undefined : REDACT_STARTING,
    window: frameWindowOf(reply.window),
    heldFrames: HELD_FRAMES,
  };
}

/** Takes in what a frame says of its stream. Returns whether viewers must hear of it. */
export function noteFrame(stream: PreviewStream, record: FrameRecord): boolean {
  const { state, redactReason, window } = stream;
  if (record.minimized) Object.assign(stream, { state: 'minimized', heldFrames: HELD_FRAMES });
  else if (record.redacted) stream.state = 'redacted';
  else Object.assign(stream, { state: 'live', heldFrames: 0 });
  stream.redactReason = stream.state === 'redacted' ? reasonOf(stream, record) : undefined;
  stream.window = record.window ?? window;
  return (
    state !== stream.state ||
    redactReason !== stream.redactReason ||
    !isDeepStrictEqual(window, stream.window)
  );
}

/** Takes in an event about the stream's state. Returns whether viewers must hear of it. */
export function noteState(stream: PreviewStream, state: unknown, reason: unknown): boolean {
  if (state !== 'live' && state !== 'minimized' && state !== 'redacted') return false;
  if (state === 'minimized') stream.heldFrames = HELD_FRAMES;
  if (state === stream.state) return false;
  stream.state = state;
  const unnamed = stream.heldFrames > 0 ? REDACT_STARTING : REDACT_POLICY;
  stream.redactReason = state === 'redacted' ? (verdictOf(reason) ?? unnamed) : undefined;
  return true;
}

function reasonOf(stream: PreviewStream, { redactReason, payload }: FrameRecord): string {
  const verdict = verdictOf(redactReason);
  if (verdict) {
    if (verdict !== REDACT_STARTING) stream.heldFrames = 0;
    return verdict;
  }
  // Older helpers name no reason.
  if (stream.heldFrames === 0) return REDACT_POLICY;
  if (payload.length > 0) stream.heldFrames--;
  return REDACT_STARTING;
}

function verdictOf(reason: unknown): string | undefined {
  return reason === HELD ? REDACT_STARTING : redactReasonOf(reason);
}
