/*
 * Asks the download service for the address of the current build, downloads that build into a new
 * temporary folder, installs it and then copies the older product's data. The copy comes last, so
 * a failed download or installation leaves the IDE's data folder untouched. Errors of all these
 * steps reach the caller.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { IDE_DOWNLOAD_SERVICE_URL } from '../../util/services.ts';
import { copyUserData } from './copyUserData.ts';
import { downloadFile } from './downloadFile.ts';
import { extractIde } from './extractIde.ts';
import { getIdeInstallPath, IDE_NEW_DATA_DIR, IDE_OLD_DATA_DIR } from './ideFolders.ts';

/**
 * Other platforms, such as macOS, get `.zip`. On Windows the download is itself the program that
 * gets run.
 */
const ARCHIVE_EXTENSIONS: Partial<Record<NodeJS.Platform, string>> = {
  win32: '.exe',
  linux: '.tar.gz',
};
const SERVICE_TIMEOUT_MS = 30_000;

/** Downloads and installs the separate IDE, then copies the older product's data to it. */
export async function downloadAndInstallIde(service = IDE_DOWNLOAD_SERVICE_URL): Promise<void> {
  // Asked before the folder is made, so a refusal leaves nothing to remove.
  const address = await fetchIdeDownloadUrl(getPlatformKey(), service);
  const folder = await mkdtemp(join(tmpdir(), 'velmora-ide-'));
  const extension = ARCHIVE_EXTENSIONS[process.platform] ?? '.zip';
  const archive = join(folder, `velmora-ide-download${extension}`);
  const installPath = getIdeInstallPath();
  try {
    console.log(`[IDE Wizard] Downloading IDE from ${address}…`);
    await downloadFile(address, archive);
    console.log(`[IDE Wizard] Installing IDE to ${installPath}…`);
    await extractIde(archive, installPath);
  } finally {
    // A failed removal is ignored, as it would otherwise fail a finished installation or hide the
    // error that ended it.
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
  console.log('[IDE Wizard] Copying user data…');
  await copyUserData(IDE_OLD_DATA_DIR, IDE_NEW_DATA_DIR);
}

/** The download service's name for the build of a platform. */
export function getPlatformKey(platform = process.platform, arch = process.arch): string {
  if (platform === 'darwin' && arch === 'x64') return 'darwin';
  // For example, `win32` and `x64` give `win32-x64-user`, while `linux` and `arm64` give
  // `linux-arm64`.
  return `${platform}-${arch}${platform === 'win32' ? '-user' : ''}`;
}

export async function fetchIdeDownloadUrl(platformKey: string, service: string): Promise<string> {
  // The time limit also covers reading the body below.
  const response = await fetch(`${service}/api/update/${platformKey}/stable/latest`, {
    signal: AbortSignal.timeout(SERVICE_TIMEOUT_MS),
  });
  if (!response.ok) {
    throw new Error(`Failed to fetch IDE download URL: ${response.status} ${response.statusText}`);
  }
  const { url } = (await response.json()) as { url?: string };
  if (!url) {
    throw new Error(
      `No download URL found in the auto-updater response for platform: ${platformKey}`,
    );
  }
  return url;
}
