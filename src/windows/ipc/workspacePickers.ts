import { dialog } from 'electron';
import type { Handlers } from './registerHandlers.ts';

/** Lets the user choose folders to work in. */
export const workspaceHandlers: Handlers = {
  'dialog:open-workspace': async () => {
    const { filePaths } = await dialog.showOpenDialog({
      title: 'Open workspace',
      properties: ['openDirectory', 'createDirectory'],
    });
    return filePaths[0];
  },
  'dialog:open-workspaces': async () => {
    const { filePaths } = await dialog.showOpenDialog({
      title: 'Open workspaces',
      properties: ['openDirectory', 'createDirectory', 'multiSelections'],
    });
    return filePaths;
  },
};
