/** The format in which processes pass on video frames: a header in JSON, then one H.264 access unit. */
import { isRecord } from '../../util/isRecord.ts';
import { parseJson } from '../../util/parseJson.ts';
import { numberOf } from '../helper/helperValues.ts';

const FRAME_MAGIC = Buffer.from('VMRF');
export const MAX_FRAME_HEADER_BYTES = 16 * 1024;
export const MAX_FRAME_PAYLOAD_BYTES = 8 * 2 ** 20;
const MAX_STREAM_ID_LENGTH = 64;
const REDACT_REASON = /^[a-z][a-z_]{0,31}$/;
/** Bytes of the magic and of the header's length. */
const PREFIX_BYTES = 8;
const LENGTH_BYTES = 4;

/** Where a window lies, in points of all displays together. */
export interface FrameWindow {
  windowId: number;
  x: number;
  y: number;
  widthPoints: number;
  heightPoints: number;
  scaleFactor: number;
}

export interface FrameHeader {
  streamId: string;
  tsMs: number;
  widthPx: number;
  heightPx: number;
  /** The frame is black, as it would show something that must not be seen. */
  redacted: boolean;
  redactReason?: string;
  minimized: boolean;
  codec: string;
  /** The frame is a keyframe, with which a decoder can start. */
  key: boolean;
  window?: FrameWindow;
}

export interface FrameRecord extends FrameHeader {
  /** Empty when the record only tells of the stream's state. */
  payload: Buffer;
}

/** Splits chunks of any size into records, in linear time and with the memory of one record. */
export class FrameParser {
  readonly #onRecord: (record: FrameRecord) => void;
  readonly #log: (line: string) => void;
  #chunks: Buffer[] = [];
  #size = 0;
  /** Bytes that must have come before parsing can go on. */
  #needed = PREFIX_BYTES;
  #isInStep = true;

  constructor(onRecord: (record: FrameRecord) => void, log: (line: string) => void = () => {}) {
    this.#onRecord = onRecord;
    this.#log = log;
  }

  push(chunk: Buffer): void {
    this.#chunks.push(chunk);
    this.#size += chunk.length;
    if (this.#size < this.#needed) return;
    let rest: Buffer = Buffer.concat(this.#chunks, this.#size);
    for (;;) {
      const next = this.#read(rest);
      if (typeof next === 'number') {
        this.#needed = next;
        break;
      }
      rest = next;
    }
    this.#chunks = [rest];
    this.#size = rest.length;
  }

  /** What follows the first record, or how many bytes that record takes to go on. */
  #read(bytes: Buffer): Buffer | number {
    if (bytes.length < PREFIX_BYTES) return PREFIX_BYTES;
    if (!bytes.subarray(0, FRAME_MAGIC.length).equals(FRAME_MAGIC))
      return this.#resync(bytes, 'bad magic');
    const headerLength = bytes.readUInt32BE(FRAME_MAGIC.length);
    if (headerLength === 0 || headerLength > MAX_FRAME_HEADER_BYTES) {
      return this.#resync(bytes, `header length ${headerLength}`);
    }
    const headerEnd = PREFIX_BYTES + headerLength;
    const payloadStart = headerEnd + LENGTH_BYTES;
    if (bytes.length < payloadStart) return payloadStart;
    const payloadLength = bytes.readUInt32BE(headerEnd);
    if (payloadLength > MAX_FRAME_PAYLOAD_BYTES) {
      return this.#resync(bytes, `payload length ${payloadLength}`);
    }
    const end = payloadStart + payloadLength;
    if (bytes.length < end) return end;
    this.#isInStep = true;
    const header = frameHeaderOf(parseJson(bytes.toString('utf8', PREFIX_BYTES, headerEnd)));
    if (header) {
      // A copy, since a kept part of the buffer would keep all of it in memory.
      this.#onRecord({ ...header, payload: Buffer.from(bytes.subarray(payloadStart, end)) });
    } else {
      this.#log('[DesktopHost] dropped a frame record with a bad header');
    }
    return bytes.subarray(end);
  }

  /** Skips to the next magic, or keeps the last bytes, which may be the beginning of one. */
  #resync(bytes: Buffer, reason: string): Buffer {
    if (this.#isInStep) {
      this.#log(`[DesktopHost] frame pipe out of sync (${reason}); resyncing`);
    }
    this.#isInStep = false;
    const next = bytes.indexOf(FRAME_MAGIC, 1);
    return bytes.subarray(next > 0 ? next : 1 - FRAME_MAGIC.length);
  }
}

export function encodeFrameRecord(header: object, payload: Uint8Array = new Uint8Array()): Buffer {
  const text = Buffer.from(JSON.stringify(header));
  return Buffer.concat([FRAME_MAGIC, uint32(text.length), text, uint32(payload.length), payload]);
}

export function frameHeaderOf(value: unknown): FrameHeader | undefined {
  if (!isRecord(value)) return undefined;
  const { stream_id: streamId, codec } = value;
  if (typeof streamId !== 'string' || !streamId || streamId.length > MAX_STREAM_ID_LENGTH) {
    return undefined;
  }
  // A frame counts as redacted unless the helper says that it isn't.
  const redacted = value.redacted !== false;
  const redactReason = redacted ? redactReasonOf(value.redact_reason) : undefined;
  const window = frameWindowOf(value.window);
  return {
    streamId,
    tsMs: numberOf(value.ts_ms),
    widthPx: pixelsOf(value.width_px),
    heightPx: pixelsOf(value.height_px),
    redacted,
    ...(redactReason && { redactReason }),
    minimized: value.minimized === true,
    codec: typeof codec === 'string' ? codec : '',
    key: value.key === true,
    ...(window && { window }),
  };
}

export function frameWindowOf(value: unknown): FrameWindow | undefined {
  if (!isRecord(value)) return undefined;
  const { x, y, width_points: widthPoints, height_points: heightPoints } = value;
  const place = [x, y, widthPoints, heightPoints];
  if (!place.every(Number.isFinite)) return undefined;
  if ((widthPoints as number) < 0 || (heightPoints as number) < 0) return undefined;
  return {
    windowId: numberOf(value.window_id),
    ...({ x, y, widthPoints, heightPoints } as Omit<FrameWindow, 'windowId' | 'scaleFactor'>),
    scaleFactor: Number.isFinite(value.scale_factor) ? (value.scale_factor as number) : 1,
  };
}

/** The reason for a redacted frame, if it is a plain word that can be passed on. */
export const redactReasonOf = (value: unknown): string | undefined =>
  typeof value === 'string' && REDACT_REASON.test(value) ? value : undefined;

const pixelsOf = (value: unknown) => Math.max(0, Math.floor(numberOf(value)));

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(LENGTH_BYTES);
  bytes.writeUInt32BE(value);
  return bytes;
}
