/*
 * Lets the user pick folders in a native dialog and gives the page their paths. With a WSL
 * distribution active, the dialog starts in its home folder, and each picked Windows path is
 * translated, or dropped with an error box if that fails. A cancelled dialog yields no paths, so
 * the list is empty and the single choice undefined.
 */
import { dialog, type OpenDialogOptions } from 'electron';
import { getActiveWslDistro } from '../../languageServer/wsl/distros.ts';
import {
  distroToWindowsPath,
  getDistroHome,
  windowsToDistroPath,
} from '../../languageServer/wsl/paths.ts';
import type { Handlers } from './channelHandlers.ts';

/** Handlers of the dialogs in which the user chooses workspace folders. */
export const workspaceHandlers: Handlers = {
  'dialog:open-workspace': async () => (await chooseFolders('Open workspace'))[0],
  'dialog:open-workspaces': () => chooseFolders('Open workspaces', 'multiSelections'),
};

/** Shows a folder dialog. Resolves with the paths that the language server uses, also inside WSL. */
async function chooseFolders(
  title: string,
  ...further: NonNullable<OpenDialogOptions['properties']>
): Promise<string[]> {
  const distro = getActiveWslDistro();
  const { filePaths } = await dialog.showOpenDialog({
    title,
    properties: ['openDirectory', 'createDirectory', ...further],
    ...(distro && { defaultPath: await distroHomeFolder(distro) }),
  });
  return distro ? filePaths.flatMap((path) => mapPickedPath(path, distro)) : filePaths;
}

/**
 * If the home folder can't be found out, the dialog still opens, just without a start folder.
 */
const distroHomeFolder = (distro: string) =>
  getDistroHome(distro).then(
    (home) => distroToWindowsPath(home, distro),
    () => undefined,
  );

/**
 * Returns one path or none in an array, so that `flatMap` leaves refused folders out.
 */
function mapPickedPath(windowsPath: string, distro: string): string[] {
  const result = windowsToDistroPath(windowsPath, distro);
  if ('error' in result) {
    dialog.showErrorBox('Cannot open folder', result.error);
    return [];
  }
  if (result.warning) {
    // Not awaited, so the page gets its path while the warning is still open.
    void dialog.showMessageBox({
      type: 'warning',
      message: 'Folder is on the Windows filesystem',
      detail: result.warning,
    });
  }
  return [result.path];
}
