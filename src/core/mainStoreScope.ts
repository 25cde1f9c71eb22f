import { SettingKey } from '../store/settingsService.ts';
import { isLocalAppWindow } from '../windows/backends.ts';
import type { ChangeScope } from './publishToHubPages.ts';

const APP_SETTINGS: readonly string[] = Object.values(SettingKey);

/** Local windows hear every change of the main store, SSH windows only those of the app settings. */
export const mainStoreScope: ChangeScope = (window, changes) => {
  if (isLocalAppWindow(window)) return changes;
  return Object.fromEntries(Object.entries(changes).filter(([key]) => APP_SETTINGS.includes(key)));
};
