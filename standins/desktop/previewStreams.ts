/*
 * Sends endless test video as frame records over file descriptor 3. `preview_start` gives each
 * stream a timer and a position of its own; the timer calls `sendNext`, which writes the unit at
 * that position and moves on. All streams share one pipe, and the id in the header tells them
 * apart.
 */
import { Socket } from 'node:net';
import { encodeFrameRecord } from '../../src/desktopHost/preview/frameRecords.ts';
import { colourUnits, UNITS_PER_COLOUR } from './colours.ts';

/**
 * At four units each, a colour lasts 80 ms.
 */
const FRAME_INTERVAL_MS = 20;
const WINDOW = { window_id: 5, x: 0, y: 0, width_points: 64, height_points: 64, scale_factor: 1 };

interface Stream {
  timer: NodeJS.Timeout;
  nextUnit: number;
}

const streams = new Map<string, Stream>();
let lastId = 0;
/** A socket, as a file stream would block a thread, and with it the end of the process. */
let pipe: Socket | undefined;

/** The helper's requests about video streams. Every stream shows the three colours in turn. */
export const previewOperations: Record<string, (fields: Record<string, unknown>) => unknown> = {
  preview_start({ app, mode }) {
    const id = `stream-${++lastId}`;
    streams.set(id, { timer: setInterval(sendNext, FRAME_INTERVAL_MS, id), nextUnit: 0 });
    return { stream_id: id, bundle_id: app, ...(mode === 'window' && { window: WINDOW }) };
  },
  preview_stop({ stream_id: id }) {
    clearInterval(streams.get(String(id))?.timer);
    streams.delete(String(id));
  },
  preview_keyframe({ stream_id: id }) {
    const stream = streams.get(String(id));
    // Skips to the next colour's keyframe: from 5 to 8, and from 8 to 12.
    if (stream) stream.nextUnit += UNITS_PER_COLOUR - (stream.nextUnit % UNITS_PER_COLOUR);
  },
  preview_configure() {},
  preview_retarget: () => ({ window: WINDOW }),
  preview_user_control() {},
};

function sendNext(id: string): void {
  const stream = streams.get(id);
  if (!stream) return;
  const index = stream.nextUnit++ % colourUnits.length;
  const header = {
    stream_id: id,
    ts_ms: Date.now(),
    width_px: 64,
    height_px: 64,
    codec: 'h264',
    redacted: false,
    key: index % UNITS_PER_COLOUR === 0,
    window: WINDOW,
  };
  // Opened with the first frame, so a helper without streams needs no descriptor 3.
  pipe ??= new Socket({ fd: 3 });
  pipe.write(encodeFrameRecord(header, colourUnits[index]));
}
