import type { BrowserContext, Engine } from '../engine/engine.ts';

type Storages = NonNullable<Electron.ClearStorageDataOptions['storages']>;

/** The names of storages in the DevTools protocol. */
const TYPES: Record<Storages[number], string> = {
  cookies: 'cookies',
  filesystem: 'file_systems',
  indexdb: 'indexeddb',
  localstorage: 'local_storage',
  shadercache: 'shader_cache',
  serviceworkers: 'service_workers',
  cachestorage: 'cache_storage',
};

/** Deletes the data of one origin, or of all, in a browser context. The command exists only for pages. */
export async function clearStorage(
  engine: Engine,
  context: BrowserContext,
  { origin = '*', storages }: Electron.ClearStorageDataOptions,
): Promise<void> {
  const storageTypes = storages?.map((name) => TYPES[name]).join() ?? 'all';
  const open = [...engine.pages].find((page) => page.context === context && page.targetId);
  if (open) return void (await open.send('Storage.clearDataForOrigin', { origin, storageTypes }));
  const { id: targetId, session } = await engine.createTarget(context.id);
  await session.send('Storage.clearDataForOrigin', { origin, storageTypes });
  engine.browser.post('Target.closeTarget', { targetId });
}
