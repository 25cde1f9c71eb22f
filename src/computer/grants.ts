import { systemPreferences } from 'electron';
import type { HelperGrants } from '../desktopHost/helper/helperProbe.ts';

/** Reads the Hub's grants without asking the user. That for the screen changes only with a relaunch. */
export function hubTccGrants(): HelperGrants {
  return {
    accessibility: systemPreferences.isTrustedAccessibilityClient(false),
    screen_recording: systemPreferences.getMediaAccessStatus('screen') === 'granted',
  };
}
