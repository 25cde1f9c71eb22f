import { existsSync } from 'node:fs';
import { electronModule } from '../electronObject.ts';

/** Electron's `app.dock`. It has no effect here. */
export const dock = electronModule('app.dock', {
  show: async () => {},
  setMenu: (_menu: Electron.Menu) => {},
  setIcon(image: string) {
    if (!existsSync(image)) throw new Error(`Failed to load image from path '${image}'`);
  },
});
