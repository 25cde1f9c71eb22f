import { run } from '../app/runFacts.ts';
import { electronModule, onlyOn } from '../electronObject.ts';
import { state } from '../state.ts';

type MediaAccess = ReturnType<Electron.SystemPreferences['getMediaAccessStatus']>;

/** Whether the user has allowed the microphone and the camera. The user agrees when asked. */
let mediaAccess: MediaAccess = 'not-determined';

/** macOS and Windows answer this only once for each process. */
let screenAccess: MediaAccess | undefined;

export const systemPreferences = electronModule('systemPreferences', {
  getMediaAccessStatus(type: 'microphone' | 'camera' | 'screen'): MediaAccess {
    onlyOn(['darwin', 'win32'], 'systemPreferences.getMediaAccessStatus');
    if (type !== 'screen') return mediaAccess;
    screenAccess ??= process.platform === 'win32' || run.grants.screen ? 'granted' : 'denied';
    return screenAccess;
  },
  isTrustedAccessibilityClient(prompt: boolean): boolean {
    onlyOn(['darwin'], 'systemPreferences.isTrustedAccessibilityClient');
    if (prompt)
      state.faults.push('the system asked the user for the right to control the computer');
    return run.grants.accessibility;
  },
  askForMediaAccess: async () => {
    onlyOn(['darwin'], 'systemPreferences.askForMediaAccess');
    mediaAccess = 'granted';
    return true;
  },
});
