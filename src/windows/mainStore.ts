import type { StorageManager } from '../store/storageManager.ts';

type MainStore = Pick<StorageManager, 'getItemsSync' | 'updateItems'>;

let store: MainStore = { getItemsSync: () => ({}), updateItems: async () => {} };

/** The store in which all Hub windows find their flags, and keep their zoom and the colour of their surface. */
export const mainStore = () => store;

/** Until this is called the store is empty, and keeps nothing. */
export function setMainStore(main: MainStore): void {
  store = main;
}
