/** What the main process and the frame script of guests tell each other. */
import type { WebSource } from 'electron';

export const RUN_IN_FRAME_CHANNEL = 'guest:run-in-frame';

export interface FrameRun {
  worldId: number;
  scripts: WebSource[];
  userGesture: boolean | undefined;
}

export type FrameRunResult = { value: unknown } | { error: string };
