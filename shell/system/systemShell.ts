import { offer } from '../offered.ts';

/** What the application handed to the system's own programs. */
export const opened: { how: 'url' | 'path' | 'folder'; target: string }[] = [];

export const shell = offer('shell', {
  openExternal: async (target: string) => void opened.push({ how: 'url', target }),
  openPath: async (target: string) => {
    opened.push({ how: 'path', target });
    return '';
  },
  showItemInFolder: (target: string) => void opened.push({ how: 'folder', target }),
});
