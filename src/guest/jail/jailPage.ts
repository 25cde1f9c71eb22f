import { type Session, type WebContents, WebContentsView, webContents } from 'electron';
import { getPageScriptPath } from '../../util/paths.ts';
import { within } from '../../util/within.ts';

/** A page that serves one run, in no window. */
export interface JailPage {
  view: WebContentsView;
  /** The view itself forgets it once it is gone. */
  page: WebContents;
}

/** There is no page to run in. */
export class JailSpawnError extends Error {}

export function createJailPage(session: Session): JailPage {
  const view = new WebContentsView({
    webPreferences: {
      session,
      sandbox: true,
      contextIsolation: true,
      navigateOnDragDrop: false,
      preload: getPageScriptPath('scriptJailPreload'),
    },
  });
  hardenScriptJailWebContents(view.webContents);
  return { view, page: view.webContents };
}

/** Its code can neither leave the page nor open another one. */
export function hardenScriptJailWebContents(page: WebContents): void {
  page.setWebRTCIPHandlingPolicy('disable_non_proxied_udp');
  page.setWindowOpenHandler(() => ({ action: 'deny' }));
  page.on('will-frame-navigate', (event) => event.preventDefault());
}

/** Ends the page's process, where a busy script would live on for long after the page. */
export function killJailProcess(page: WebContents): void {
  const pid = processOf(page);
  const isShared = webContents
    .getAllWebContents()
    .some((other) => other !== page && processOf(other) === pid);
  if (pid <= 0 || isShared) return;
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // It has ended by itself.
  }
}

const processOf = (page: WebContents) => (page.isDestroyed() ? 0 : page.getOSProcessId());

/** Loads the empty document that the run begins in. */
export async function loadJailPage(page: WebContents, timeoutMs: number): Promise<void> {
  const exited = Promise.withResolvers<never>();
  const exit = () =>
    exited.reject(new JailSpawnError('Script jail renderer exited during initialization'));
  page.once('render-process-gone', exit);
  page.once('destroyed', exit);
  try {
    const loading = page.loadURL('about:blank').then(() => true);
    if (!(await within(timeoutMs, Promise.race([loading, exited.promise])))) {
      throw new JailSpawnError(`Script jail initialization timed out after ${timeoutMs}ms`);
    }
  } finally {
    page.off('render-process-gone', exit);
    page.off('destroyed', exit);
  }
  if (page.isDestroyed()) {
    throw new JailSpawnError('Script jail WebContents was destroyed during initialization');
  }
}
