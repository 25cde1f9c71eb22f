import { run } from '../app/runFacts.ts';
import { offer } from '../offered.ts';
import { state } from '../state.ts';

type MediaAccess = ReturnType<Electron.SystemPreferences['getMediaAccessStatus']>;

/** What the user has allowed, and what they will answer when asked. */
export const mediaAccess: { status: MediaAccess; answer: boolean } = {
  status: 'not-determined',
  answer: true,
};

/** A process keeps the first answer to this question for as long as it runs. */
let screenAccess: MediaAccess | undefined;

export const systemPreferences = offer('systemPreferences', {
  getMediaAccessStatus(type: 'microphone' | 'camera' | 'screen'): MediaAccess {
    if (type !== 'screen') return mediaAccess.status;
    screenAccess ??= process.platform !== 'darwin' || run.grants.screen ? 'granted' : 'denied';
    return screenAccess;
  },
  isTrustedAccessibilityClient(prompt: boolean): boolean {
    if (process.platform !== 'darwin') {
      throw new TypeError('systemPreferences.isTrustedAccessibilityClient is not a function');
    }
    if (prompt)
      state.faults.push('the system asked the user for the right to control the computer');
    return run.grants.accessibility;
  },
  askForMediaAccess: async () => {
    mediaAccess.status = mediaAccess.answer ? 'granted' : 'denied';
    return mediaAccess.answer;
  },
});
