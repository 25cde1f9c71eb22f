import type { ElectronObject } from '../electronObject.ts';
import type { Page } from '../page/page.ts';
import { SECRET } from '../page/pageScripts.ts';
import { dialog } from '../system/dialog.ts';

const NO_MORE = 'Prevent this app from creating additional dialogs';

/**
 * Shows a page's `alert` and `confirm` as message boxes. As in Electron, a box stays open if a debugger has answered
 * its dialog. It closes with the page's document, or on an internal event.
 */
export function followScriptDialogs(
  contents: ElectronObject,
  page: Page,
  {
    safeDialogs = false,
    disableDialogs = false,
  }: Pick<Electron.WebPreferences, 'safeDialogs' | 'disableDialogs'>,
): void {
  /** Number of dialogs of each origin, or "no more" if the user wants none. */
  const counts = new Map<string, number | 'no more'>();
  let shown = new AbortController();
  const cancel = () => {
    shown.abort();
    shown = new AbortController();
  };
  contents.on('-cancel-dialogs', cancel);
  page.sessions.prepare((session, isPage) => {
    if (!isPage) return;
    let open: object | undefined;
    session.on('Page.javascriptDialogOpening', async ({ type, message, url }) => {
      if (type === 'beforeunload' || message.startsWith(SECRET)) return;
      const origin = URL.parse(url)?.origin ?? '';
      const count = counts.get(origin) ?? 0;
      // Electron doesn't support `prompt`.
      if (disableDialogs || type === 'prompt' || count === 'no more') {
        return session.post('Page.handleJavaScriptDialog', { accept: false });
      }
      counts.set(origin, count + 1);
      const checkboxLabel = safeDialogs && count > 0 ? NO_MORE : undefined;
      const own = {};
      open = own;
      const { signal } = shown;
      const buttons = type === 'confirm' ? ['OK', 'Cancel'] : ['OK'];
      const cancelId = buttons.length - 1;
      const box = { message, buttons, cancelId, checkboxLabel, signal };
      const { response, checkboxChecked } = await dialog.showMessageBox(box);
      if (checkboxChecked) counts.set(origin, 'no more');
      // The dialog of a cancelled box may have been answered over the protocol.
      if (!signal.aborted && open === own)
        session.post('Page.handleJavaScriptDialog', { accept: response === 0 });
    });
    session.on('Page.javascriptDialogClosed', () => {
      open = undefined;
    });
  });
  page.navigations.on('committed', ({ isMainFrame }) => isMainFrame && cancel());
  page.once('closed', cancel);
}
