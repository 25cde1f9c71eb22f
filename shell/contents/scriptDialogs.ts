import type { Offered } from '../offered.ts';
import type { Page } from '../page/page.ts';
import { SECRET } from '../page/pageScripts.ts';
import { dialog } from '../system/dialog.ts';

/**
 * Shows the dialogs of a page's scripts as boxes. As in Electron, a box stays when somebody else has
 * answered its dialog by the protocol: only the page's next document closes it, or an inner event.
 */
export function followScriptDialogs(contents: Offered, page: Page): void {
  let shown = new AbortController();
  const cancel = () => {
    shown.abort();
    shown = new AbortController();
  };
  contents.on('-cancel-dialogs', cancel);
  page.sessions.prepare((session, isPage) => {
    if (!isPage) return;
    let lastOpened = 0;
    let open = 0;
    session.on('Page.javascriptDialogOpening', async ({ type, message }) => {
      if (type === 'beforeunload' || message.startsWith(SECRET)) return;
      // Electron knows no box with a text field.
      if (type === 'prompt') return session.post('Page.handleJavaScriptDialog', { accept: false });
      lastOpened += 1;
      const own = lastOpened;
      open = own;
      const { signal } = shown;
      const buttons = type === 'confirm' ? ['OK', 'Cancel'] : ['OK'];
      const cancelId = buttons.length - 1;
      const { response } = await dialog.showMessageBox({ message, buttons, cancelId, signal });
      // A box that was cancelled answers nothing: its dialog may have been answered by the protocol.
      if (!signal.aborted && open === own)
        session.post('Page.handleJavaScriptDialog', { accept: response === 0 });
    });
    session.on('Page.javascriptDialogClosed', () => {
      open = 0;
    });
  });
  page.navigations.on('committed', ({ isMainFrame }) => isMainFrame && cancel());
  page.once('closed', cancel);
}
