/*
 * Intercepts the file choosers of a page in each of its sessions, and hands the chosen files to
 * the input element that asked. The debugger is consulted first, for the session that the asking
 * frame belongs to.
 */
import { FrameTree } from '../page/frames.ts';
import type { Page } from '../page/page.ts';
import { dialog } from '../system/dialog.ts';
import type { Debugger } from './debugger.ts';

/** Shows an open dialog when a page asks for files, unless the application's debugger answers. */
export function followFileChoosers(page: Page, connection: Debugger): void {
  page.sessions.prepare((session) => {
    session.post('Page.setInterceptFileChooserDialog', { enabled: true });
    session.on('Page.fileChooserOpened', async ({ frameId, mode, backendNodeId }) => {
      const frame = page.frames.get(frameId);
      const process = frame && page.sessions.frameOf(FrameTree.upFrom(frame));
      if (connection.choosesFilesOf(process)) return;
      const properties = mode === 'selectMultiple' ? ['multiSelections' as const] : [];
      const { filePaths: files } = await dialog.showOpenDialog({ properties });
      // An empty list means that the user cancelled, and the input keeps what it had.
      if (files.length > 0) session.post('DOM.setFileInputFiles', { files, backendNodeId });
    });
  });
}
