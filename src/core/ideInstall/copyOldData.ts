import { existsSync } from 'node:fs';
import { copyUserData, isHalfCopied } from './copyUserData.ts';
import { IDE_BACKUP_DATA_DIR, IDE_NEW_DATA_DIR, IDE_OLD_DATA_DIR } from './ideFolders.ts';

const COPIES = [
  ['new IDE', IDE_NEW_DATA_DIR],
  ['backup IDE', IDE_BACKUP_DATA_DIR],
] as const;

/** Makes all copies if an earlier run was ended while it made them. */
export async function finishOldData(): Promise<void> {
  if (COPIES.some(([, folder]) => isHalfCopied(folder))) await copyOldData();
}

/** Copies the older product's editor data: once for the separate IDE, once as a backup. Never fails. */
export async function copyOldData(): Promise<void> {
  for (const [name, folder] of COPIES) {
    if (!existsSync(IDE_OLD_DATA_DIR) || existsSync(folder)) continue;
    try {
      await copyUserData(IDE_OLD_DATA_DIR, folder);
    } catch (error) {
      console.error(`[IDE Wizard] Failed to copy to ${name} data dir: ${error}`);
    }
  }
}
