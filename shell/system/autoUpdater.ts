import { ElectronObject } from '../electronObject.ts';

/** Electron's `autoUpdater`, without updates. The library for updates only emits an event on it before it quits. */
export const autoUpdater = new ElectronObject();
