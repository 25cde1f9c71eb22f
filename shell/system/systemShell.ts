import { electronModule } from '../electronObject.ts';

/** Addresses and files that the application has opened in other programs. */
export const opened: { how: 'url' | 'path' | 'folder'; target: string }[] = [];

/** `openExternal` waits for this promise. */
export const opening = { held: Promise.resolve() };

export const shell = electronModule('shell', {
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
