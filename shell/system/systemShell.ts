import { setTimeout } from 'node:timers/promises';
import { offer } from '../offered.ts';

/** What the application handed to the system's own programs. */
export const opened: { how: 'url' | 'path' | 'folder'; target: string }[] = [];

/** How long other programs take to come up. */
export const opening = { delayMs: 0 };

export const shell = offer('shell', {
  openExternal: async (target: string) => {
    opened.push({ how: 'url', target });
    if (opening.delayMs > 0) await setTimeout(opening.delayMs);
  },
  openPath: async (target: string) => {
    opened.push({ how: 'path', target });
    return '';
  },
  showItemInFolder: (target: string) => void opened.push({ how: 'folder', target }),
});
