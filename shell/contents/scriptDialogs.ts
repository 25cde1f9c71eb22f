import type { Page } from '../page/page.ts';
import { SECRET } from '../page/pageScripts.ts';
import { dialog } from '../system/dialog.ts';

/** Shows the dialogs of a page's scripts as boxes, which its protocol session may answer as well. */
export function followScriptDialogs(page: Page): void {
  let shown: AbortController | undefined;
  page.sessions.prepare((session, isPage) => {
    if (!isPage) return;
    session.on('Page.javascriptDialogOpening', async ({ type, message }) => {
      if (type === 'beforeunload' || message.startsWith(SECRET)) return;
      // Electron knows no box with a text field.
      if (type === 'prompt') return session.post('Page.handleJavaScriptDialog', { accept: false });
      shown = new AbortController();
      const { signal } = shown;
      const buttons = type === 'confirm' ? ['OK', 'Cancel'] : ['OK'];
      const cancelId = buttons.length - 1;
      const { response } = await dialog.showMessageBox({ message, buttons, cancelId, signal });
      if (signal.aborted) return;
      session.post('Page.handleJavaScriptDialog', { accept: response === 0 });
    });
    session.on('Page.javascriptDialogClosed', () => shown?.abort());
  });
  page.once('closed', () => shown?.abort());
}
