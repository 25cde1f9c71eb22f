/** What the main process and the frame script of guests tell each other. */
import type { WebSource } from 'electron';

export const RUN_IN_FRAME_CHANNEL = 'guest:run-in-frame';
/** Each document tells when it can be asked to. */
export const FRAME_READY_CHANNEL = 'guest:frame-ready';

/** Each call of `showPicker` asks its window first, with the input's type. Cancelled, nothing opens. */
export const SHOW_PICKER_EVENT = 'guest:show-picker';

export interface FrameRun {
  worldId: number;
  scripts: WebSource[];
  userGesture: boolean | undefined;
  /** Take the place of those that the frame was given before. */
  styles?: string;
}

export type FrameRunResult = { value: unknown } | { error: string };
