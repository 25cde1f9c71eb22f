import { type HelperGrants, soundGrants } from '../desktopHost/helper/helperProbe.ts';

/** What a Hub page gets to know of the rights that computer use needs. */
export interface GrantsSample {
  accessibility: boolean;
  screenRecording: boolean;
  screenRecordingNeedsRelaunch: boolean;
}

/** Looks at the application's rights. That to the screen has no effect on a run that began without it. */
export class PermissionTracker {
  readonly #readGrants: () => HelperGrants;
  #sawScreenRecordingMissing = false;

  constructor(readGrants: () => HelperGrants) {
    this.#readGrants = readGrants;
  }

  sample(): GrantsSample {
    const { accessibility, screen_recording: screenRecording } = soundGrants(this.#readGrants);
    this.#sawScreenRecordingMissing ||= !screenRecording;
    const screenRecordingNeedsRelaunch = screenRecording && this.#sawScreenRecordingMissing;
    return { accessibility, screenRecording, screenRecordingNeedsRelaunch };
  }
}
