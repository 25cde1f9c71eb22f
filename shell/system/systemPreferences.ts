import { run } from '../app/runFacts.ts';
import { electronModule, onlyOn } from '../electronObject.ts';
import { state } from '../state.ts';

type MediaAccess = ReturnType<Electron.SystemPreferences['getMediaAccessStatus']>;

/** Whether the user has allowed the microphone and camera, and the answer if they are asked. */
const mediaAccess: { status: MediaAccess; answer: boolean } = {
  status: 'not-determined',
  answer: true,
};

/** macOS and Windows answer this only once for each process. */
let screenAccess: MediaAccess | undefined;

export const systemPreferences = electronModule('systemPreferences', {
  getMediaAccessStatus(type: 'microphone' | 'camera' | 'screen'): MediaAccess {
    onlyOn(['darwin', 'win32'], 'systemPreferences.getMediaAccessStatus');
    if (type !== 'screen') return mediaAccess.status;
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
    mediaAccess.status = mediaAccess.answer ? 'granted' : 'denied';
    return mediaAccess.answer;
  },
});
