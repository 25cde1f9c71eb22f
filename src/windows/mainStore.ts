import type { StorageManager } from '../store/storageManager.ts';

type MainStore = Pick<StorageManager, 'getItemsSync' | 'updateItems'>;

let store: MainStore = { getItemsSync: () => ({}), updateItems: async () => {} };

/** The main store, from which Hub windows read their flags, zoom and background colour. */
export const mainStore = () => store;

/** Sets the main store. Until then windows use an empty one that saves nothing. */
export function setMainStore(main: MainStore): void {
  store = main;
}
