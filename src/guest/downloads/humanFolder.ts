import { readFileSync } from 'node:fs';
import { posix, win32 } from 'node:path';
import { getAppStoragePath } from '../../util/paths.ts';

/** Key of the user's download folder in the main store, where the Hub page writes it. */
export const HUMAN_DOWNLOAD_DIR_STORAGE_KEY = 'builtinBrowserDownloadDir';

/**
 * The folder that the user chose for their own downloads, which needn't exist. Read from the store's file, since
 * a download must get its path synchronously.
 */
export function readConfiguredHumanDownloadsDir(
  storagePath = getAppStoragePath(),
  platform = process.platform,
): string | undefined {
  const chosen = readChosenFolder(storagePath).trim();
  const rules = platform === 'win32' ? win32 : posix;
  if (!rules.isAbsolute(chosen) || chosen.includes('\0')) return undefined;
  // A path without a drive depends on the drive that the application runs on.
  if (platform === 'win32' && /^[/\\](?![/\\])/.test(chosen)) return undefined;
  if (chosen.split(/[/\\]+/).includes('..')) return undefined;
  return rules.normalize(chosen);
}

function readChosenFolder(storagePath: string): string {
  try {
    const stored = JSON.parse(readFileSync(storagePath, 'utf8'));
    const chosen: unknown = stored[HUMAN_DOWNLOAD_DIR_STORAGE_KEY];
    return typeof chosen === 'string' ? chosen : '';
  } catch {
    return '';
  }
}
