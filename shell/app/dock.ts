import { existsSync } from 'node:fs';
import { offer } from '../offered.ts';

/** The application's place in the dock of a Mac, of which nothing can be seen here. */
export const dock = offer('app.dock', {
  show: async () => {},
  setMenu: (_menu: Electron.Menu) => {},
  setIcon(image: string) {
    if (!existsSync(image)) throw new Error(`Failed to load image from path '${image}'`);
  },
});
