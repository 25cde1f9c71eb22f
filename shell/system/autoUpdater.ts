import { Offered } from '../offered.ts';

/** Electron's `autoUpdater`, without updates. The library for updates only emits an event on it before it quits. */
export const autoUpdater = new Offered();
