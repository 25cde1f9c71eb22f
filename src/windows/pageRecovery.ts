import type { WebContents } from 'electron';
import { hasBootstrapToken } from '../languageServer/bootstrapToken.ts';
import { afterAwake } from '../util/afterAwake.ts';

/** Reloads of a page whose renderer crashes again and again. */
const MAX_RELOADS = 3;
/** Time since the last crash after which the reloads are counted anew. */
const SOUND_AFTER_MS = 60_000;
/** Time without an answer after which a page hangs. Less would end busy pages, which save drafts when they are left. */
const HANG_LIMIT_MS = 10_000;

/** Closes the message box that a page waits for. Until then the page can't answer, and looks as if it hung. */
export const openPageBoxes = new WeakMap<WebContents, AbortController>();

/** Loads a page again after its renderer process has ended, unless it crashes again and again. */
export function reloadAfterCrash(contents: WebContents, load: (url: string) => void): void {
  let reloads = 0;
  let lastCrash = 0;
  contents.on('render-process-gone', (_event, { reason, exitCode }) => {
    if (reason === 'clean-exit') return;
    console.error(`[HubWindow] The page's renderer has ended: ${reason} (code ${exitCode})`);
    if (performance.now() - lastCrash > SOUND_AFTER_MS) reloads = 0;
    lastCrash = performance.now();
    if (reloads++ === MAX_RELOADS) {
      console.error('[HubWindow] Leaving the page as it is: it crashes again and again.');
    }
    if (reloads > MAX_RELOADS) return;
    // Chromium is still cleaning up the old renderer process.
    setImmediate(() => {
      if (!contents.isDestroyed()) load(contents.getURL());
    });
  });
}

/**
 * Whether the page can navigate. A page that hangs never would, so this ends its renderer process and returns false:
 * then `reloadAfterCrash` loads the page again.
 */
export async function canBeReplaced(page: WebContents): Promise<boolean> {
  if (page.getURL() === '' || page.isCrashed()) return true;
  openPageBoxes.get(page)?.abort();
  const { promise: answered, resolve } = Promise.withResolvers<boolean>();
  const noteLife = () => resolve(true);
  // If the document is replaced meanwhile, `executeJavaScript` may never settle.
  page.once('did-navigate', noteLife);
  page.mainFrame.executeJavaScript('0').then(noteLife, noteLife);
  const cancelTimeout = afterAwake(HANG_LIMIT_MS, () => resolve(false));
  const isAlive = await answered;
  cancelTimeout();
  if (page.isDestroyed()) return false;
  page.off('did-navigate', noteLife);
  if (!isAlive) {
    console.error('[HubWindow] Ending the renderer of a page that hangs.');
    page.forcefullyCrashRenderer();
  }
  return isAlive;
}

/**
 * Makes reloads of a Hub page work while its address holds a one-time token, or after its server has moved: then `load`
 * loads it anew. Returns the function that reloads the page.
 */
export function makeReloadable(
  contents: WebContents,
  load: (url: string) => void,
  isOutdated: (url: string) => boolean,
): (ignoringCache: boolean) => void {
  const needsNewLoad = (url: string) => hasBootstrapToken(url) || isOutdated(url);
  contents.on('will-navigate', (event) => {
    const { url, isMainFrame } = event;
    if (!isMainFrame || url !== contents.getURL() || !needsNewLoad(url)) return;
    event.preventDefault();
    load(url);
  });
  return async (ignoringCache) => {
    if (!(await canBeReplaced(contents))) return;
    const url = contents.getURL();
    if (needsNewLoad(url)) load(url);
    else reloadAsItIs(contents, ignoringCache);
  };
}

/** Reloads a page like Electron's own menu items. */
export function reloadAsItIs(contents: WebContents, ignoringCache: boolean): void {
  if (ignoringCache) contents.reloadIgnoringCache();
  else contents.reload();
}
