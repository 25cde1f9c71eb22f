import { offer } from '../offered.ts';

type MediaAccess = ReturnType<Electron.SystemPreferences['getMediaAccessStatus']>;

/** What the user has allowed, and what they will answer when asked. */
export const mediaAccess: { status: MediaAccess; answer: boolean } = {
  status: 'not-determined',
  answer: true,
};

export const systemPreferences = offer('systemPreferences', {
  getMediaAccessStatus: () => mediaAccess.status,
  askForMediaAccess: async () => {
    mediaAccess.status = mediaAccess.answer ? 'granted' : 'denied';
    return mediaAccess.answer;
  },
});
