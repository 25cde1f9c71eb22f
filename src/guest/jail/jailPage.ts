import { type Session, type WebContents, WebContentsView, webContents } from 'electron';
import { getPageScriptPath } from '../../util/paths.ts';
import { within } from '../../util/within.ts';

/** A page that serves a single run. No window shows it. */
export interface JailPage {
  view: WebContentsView;
  /** Kept here, as the view drops its `webContents` once the page is destroyed. */
  page: WebContents;
}

/** Thrown when no jail page could be made. */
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

/** Keeps the page's code from navigating and from opening windows. */
export function hardenScriptJailWebContents(page: WebContents): void {
  page.setWebRTCIPHandlingPolicy('disable_non_proxied_udp');
  page.setWindowOpenHandler(() => ({ action: 'deny' }));
  page.on('will-frame-navigate', (event) => event.preventDefault());
}

/** Kills the page's renderer process: a busy script would outlive its page by far. */
export function killJailProcess(page: WebContents): void {
  const pid = processOf(page);
  const isShared = webContents
    .getAllWebContents()
    .some((other) => other !== page && processOf(other) === pid);
  if (pid <= 0 || isShared) return;
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // The process has ended by itself.
  }
}

const processOf = (page: WebContents) => (page.isDestroyed() ? 0 : page.getOSProcessId());

/** Loads the blank document in which the run begins. */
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
