import { Offered } from '../offered.ts';

/** Nothing is installed here: the library for updates only tells by it that a quit is for one. */
export const autoUpdater = new Offered();
