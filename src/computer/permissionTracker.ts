import { checkedGrants, type HelperGrants } from '../desktopHost/helper/helperProbe.ts';

/** What a Hub page learns about the permissions that computer use needs. */
export interface GrantsSample {
  accessibility: boolean;
  screenRecording: boolean;
  screenRecordingNeedsRelaunch: boolean;
}

/** Reads the application's permissions. Screen recording works only after a relaunch if granted late. */
export class PermissionTracker {
  readonly #readGrants: () => HelperGrants;
  #sawScreenRecordingMissing = false;

  constructor(readGrants: () => HelperGrants) {
    this.#readGrants = readGrants;
  }

  sample(): GrantsSample {
    const { accessibility, screen_recording: screenRecording } = checkedGrants(this.#readGrants);
    this.#sawScreenRecordingMissing ||= !screenRecording;
    const screenRecordingNeedsRelaunch = screenRecording && this.#sawScreenRecordingMissing;
    return { accessibility, screenRecording, screenRecordingNeedsRelaunch };
  }
}
