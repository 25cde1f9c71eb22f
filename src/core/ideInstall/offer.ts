import { existsSync } from 'node:fs';
import type { StorageManager } from '../../store/storageManager.ts';
import { finishOldData } from './copyOldData.ts';
import { IDE_NEW_DATA_DIR, IDE_OLD_DATA_DIR } from './ideFolders.ts';
import { showIdeInstallWizard } from './wizard.ts';

/** Main-store key: "true" once the application has decided whether to show the wizard. */
const WIZARD_SHOWN_KEY = 'ide-install-wizard-shown';

/**
 * Offers the separate IDE, once, to users of the older product. Resolves when the wizard is closed, to whether it was
 * shown. Never rejects, so that the start-up goes on.
 */
export async function maybeShowIdeInstallWizard(storageManager: StorageManager): Promise<boolean> {
  try {
    if (!(await shouldShowIdeInstallWizard(storageManager))) return false;
    await showIdeInstallWizard();
    return true;
  } catch (error) {
    console.error('[IDE Wizard] The offer failed:', error);
    return false;
  }
}

/** Decides whether to show the wizard, and remembers that for later starts. */
export async function shouldShowIdeInstallWizard(storageManager: StorageManager): Promise<boolean> {
  const skip = (why: string) => {
    console.log(`[IDE Wizard] ${why}, skipping.`);
    return false;
  };
  const items = await storageManager.getItems();
  if (items[WIZARD_SHOWN_KEY] === 'true') {
    void finishOldData();
    return skip('Already shown');
  }
  await storageManager.updateItems({ [WIZARD_SHOWN_KEY]: 'true' });
  if (existsSync(IDE_NEW_DATA_DIR))
    return skip(`${IDE_NEW_DATA_DIR} exists — IDE already installed`);
  if (!existsSync(IDE_OLD_DATA_DIR)) {
    return skip(`${IDE_OLD_DATA_DIR} not found — user was not migrated`);
  }
  console.log('[IDE Wizard] All conditions met — will show wizard.');
  return true;
}
