import { systemPreferences } from 'electron';
import type { HelperGrants } from '../desktopHost/helper/helperProbe.ts';

/** Reads the Hub's macOS permissions without asking the user. Screen recording counts only after a relaunch. */
export function hubTccGrants(): HelperGrants {
  return {
    accessibility: systemPreferences.isTrustedAccessibilityClient(false),
    screen_recording: systemPreferences.getMediaAccessStatus('screen') === 'granted',
  };
}
