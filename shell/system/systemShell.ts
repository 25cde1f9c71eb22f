import { offer } from '../offered.ts';

/** What the application handed to the system's own programs. */
export const opened: { how: 'url' | 'path' | 'folder'; target: string }[] = [];

/** Other programs are up once this is over. */
export const opening = { held: Promise.resolve() };

export const shell = offer('shell', {
  openExternal: async (target: string) => {
    opened.push({ how: 'url', target });
    await opening.held;
  },
  openPath: async (target: string) => {
    opened.push({ how: 'path', target });
    return '';
  },
  showItemInFolder: (target: string) => void opened.push({ how: 'folder', target }),
});
