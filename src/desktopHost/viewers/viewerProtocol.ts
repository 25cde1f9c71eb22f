/** The messages between the host and the viewers of its agents, as JSON on a WebRTC data channel. */
import type { AgentActivity, AgentRow } from '../../computerActuator/agents.ts';
import { isRecord } from '../../util/isRecord.ts';
import { parseJson } from '../../util/parseJson.ts';
import { utf8Length } from '../../util/utf8.ts';
import type { FrameHeader, FrameWindow } from '../preview/frameRecords.ts';

export const DC_LABEL = 'vmr-computer';
export const PROTOCOL_V = 1;
export const MAX_DC_MESSAGE_BYTES = 64 * 1024;
const DEFAULT_VIDEO_SLOTS = 6;
const MAX_VIDEO_SLOTS = 12;
/** Shortest time between two `frame_meta` messages that say the same of a stream. */
export const FRAME_META_MIN_INTERVAL_MS = 200;
/** The reason for the black frames with which a stream begins. With every other reason something is hidden. */
export const REDACT_STARTING = 'starting';
/** Used if the helper hides something and names no reason. */
export const REDACT_POLICY = 'policy';

const ACTOR_ID = /^[\x21-\x7e]{1,128}$/;
const STREAM_ID = /^[\x21-\x7e]{1,64}$/;
const DIGITS = /^\s*\d+\s*$/;

/** An agent as viewers see it. */
export interface ViewedAgent extends AgentRow {
  userInControl?: true;
  takenOverBy?: 'local';
}

interface ViewedStream {
  streamId: string;
  /** The video track that it is on. */
  mid: string;
  appId: string;
  bundleId: string;
  state: 'live' | 'minimized' | 'redacted';
  colorIndex?: number;
  redactReason?: string;
}

export interface FrameMeta {
  v: typeof PROTOCOL_V;
  t: 'frame_meta';
  streamId: string;
  appId: string;
  window: FrameWindow | null;
  widthPx: number;
  heightPx: number;
  redacted: boolean;
  minimized: boolean;
  tsMs: number;
  redactReason?: string;
  colorIndex?: number;
}

export type HostMessage =
  | {
      v: typeof PROTOCOL_V;
      t: 'agents';
      agents: ViewedAgent[];
      paused: boolean;
      screenLocked: boolean;
    }
  | { v: typeof PROTOCOL_V; t: 'activity'; a: AgentActivity }
  | { v: typeof PROTOCOL_V; t: 'streams'; streams: ViewedStream[] }
  | FrameMeta;

type ViewerMessage = { v: typeof PROTOCOL_V } & (
  | { t: 'stopAgent' | 'takeOver' | 'handBack'; actorId: string }
  | { t: 'stopAll' }
  | { t: 'keyframe'; streamId: string }
);

/** A viewer's command for the agents. */
export type ControlMessage = Exclude<ViewerMessage, { t: 'keyframe' }>;

/** The number of streams that a viewer can see at once, from a setting that may hold anything. */
export function clampVideoSlots(value: unknown): number {
  const count = typeof value === 'string' && DIGITS.test(value) ? Number(value) : value;
  if (!Number.isInteger(count) || (count as number) <= 0) return DEFAULT_VIDEO_SLOTS;
  return Math.min(count as number, MAX_VIDEO_SLOTS);
}

export const slotMid = (slot: number) => `v${slot}`;

/** The names of a session description's video tracks. */
export function videoMids(sdp: string): string[] {
  return sdp.split(/^(?=m=)/m).flatMap((section) => {
    const mid = section.startsWith('m=video ') && section.match(/^a=mid:(.*)$/m)?.[1]?.trim();
    return mid ? [mid] : [];
  });
}

export const isActorId = (value: unknown): value is string =>
  typeof value === 'string' && ACTOR_ID.test(value);

export function frameMeta(
  appId: string,
  header: FrameHeader,
  redactReason?: string,
  colorIndex?: number,
): FrameMeta {
  const { streamId, window = null, widthPx, heightPx, redacted, minimized, tsMs } = header;
  return {
    v: PROTOCOL_V,
    t: 'frame_meta',
    streamId,
    appId,
    window,
    widthPx,
    heightPx,
    redacted,
    minimized,
    tsMs,
    ...(redacted && redactReason && { redactReason }),
    ...(colorIndex !== undefined && { colorIndex }),
  };
}

/** Nothing when the message is too large to be sent. */
export function encodeHostMessage(message: HostMessage): string | undefined {
  const text = JSON.stringify(message);
  return utf8Length(text) > MAX_DC_MESSAGE_BYTES ? undefined : text;
}

/** A viewer's message, reduced to the fields that are known. Nothing if it isn't valid. */
export function parseViewerMessage(data: unknown): ViewerMessage | undefined {
  if (typeof data !== 'string' || utf8Length(data) > MAX_DC_MESSAGE_BYTES) return undefined;
  const message = parseJson(data);
  if (!isRecord(message) || message.v !== PROTOCOL_V) return undefined;
  const { t, actorId, streamId } = message;
  switch (t) {
    case 'stopAgent':
    case 'takeOver':
    case 'handBack':
      return isActorId(actorId) ? { v: PROTOCOL_V, t, actorId } : undefined;
    case 'stopAll':
      return { v: PROTOCOL_V, t };
    case 'keyframe': {
      const isStreamId = typeof streamId === 'string' && STREAM_ID.test(streamId);
      return isStreamId ? { v: PROTOCOL_V, t, streamId } : undefined;
    }
    default:
      return undefined;
  }
}
