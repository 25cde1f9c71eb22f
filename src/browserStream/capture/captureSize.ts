/** The size at which a tab is captured: at least twice its own, so that it stays sharp on large screens. */
import type { CaptureSessionState } from './captureMessages.ts';

const MAX_WIDTH = 3840;
const MAX_HEIGHT = 2160;
const MAX_FRAME_RATE = 60;
const MIN_SCALE = 2;

interface CaptureSize {
  maxWidth: number;
  maxHeight: number;
}

/** Keeps the tab's proportions. Both sides are even, as video codecs need them. */
export function computeCaptureDimensions(
  state: Pick<CaptureSessionState, 'tabMeta' | 'devicePixelRatio'>,
): CaptureSize {
  const { widthDip, heightDip } = state.tabMeta;
  const wanted = Math.max(MIN_SCALE, state.devicePixelRatio);
  const scale = Math.min(wanted, MAX_WIDTH / widthDip, MAX_HEIGHT / heightDip);
  const sideOf = (length: number) => Math.max(2, Math.round((length * scale) / 2) * 2);
  return { maxWidth: sideOf(widthDip), maxHeight: sideOf(heightDip) };
}

/** Constraints by which `getUserMedia` captures a tab in Electron. */
export const buildTabCaptureConstraints = (
  chromeMediaSourceId: string,
  size?: CaptureSize,
): object => ({
  audio: false,
  video: {
    mandatory: {
      chromeMediaSource: 'tab',
      chromeMediaSourceId,
      ...(size && { minFrameRate: 1, maxFrameRate: MAX_FRAME_RATE, ...size }),
    },
  },
});

export const buildTrackCapConstraints = ({ maxWidth, maxHeight }: CaptureSize) => ({
  width: { max: maxWidth },
  height: { max: maxHeight },
  frameRate: { max: MAX_FRAME_RATE },
});
