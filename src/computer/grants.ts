import { systemPreferences } from 'electron';
import type { HelperGrants } from '../desktopHost/helper/helperProbe.ts';

/** Read without any question to the user. The screen's answer stays the same until a relaunch. */
export function hubTccGrants(): HelperGrants {
  return {
    accessibility: systemPreferences.isTrustedAccessibilityClient(false),
    screen_recording: systemPreferences.getMediaAccessStatus('screen') === 'granted',
  };
}
