/** Messages between the main process and `guestFrame.page.ts`, the preload script of all frames of guests. */
import type { WebSource } from 'electron';

export const RUN_IN_FRAME_CHANNEL = 'guest:run-in-frame';
/** Sent by each document once it can run scripts. */
export const FRAME_READY_CHANNEL = 'guest:frame-ready';

/**
 * A cancelable event that each call of `showPicker` first dispatches on its window, with the input's type. If a
 * listener cancels it, no picker opens.
 */
export const SHOW_PICKER_EVENT = 'guest:show-picker';

export interface FrameRun {
  worldId: number;
  scripts: WebSource[];
  userGesture?: boolean | undefined;
  /** Styles that replace those that the frame was given before. */
  styles?: string;
}

export type FrameRunResult = { value: unknown } | { error: string };
