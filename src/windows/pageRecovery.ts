import type { WebContents } from 'electron';
import { afterAwake } from '../languageServer/afterAwake.ts';
import { hasBootstrapToken } from '../languageServer/bootstrapToken.ts';

/** Reloads of a page whose renderer crashes again and again. */
const MAX_RELOADS = 3;
/** A page that ran this long since its last crash may crash as often again. */
const SOUND_AFTER_MS = 60_000;
/** A page that doesn't answer for so long hangs. Less would end busy pages, which save drafts as they go. */
const HANG_LIMIT_MS = 10_000;

/** Loads a page again whose renderer has ended, unless that helps nothing. */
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
    // The engine has yet to finish with the old renderer.
    setImmediate(() => {
      if (!contents.isDestroyed()) load(contents.getURL());
    });
  });
}

/**
 * Whether another document can take the page's place. It would wait for ever for a page that hangs: the
 * renderer of such a page is ended, and the page loads again as after a crash.
 */
export async function canBeReplaced(page: WebContents): Promise<boolean> {
  if (page.getURL() === '' || page.isCrashed()) return true;
  const { promise: answered, resolve } = Promise.withResolvers<boolean>();
  const noteLife = () => resolve(true);
  // A document that goes meanwhile may never answer.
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
 * Lets a Hub page reload at any time. Before it has signed in with its one-time token, or once its server
 * has moved, that takes a load from the beginning. Returns what reloads it.
 */
export function makeReloadable(
  contents: WebContents,
  load: (url: string) => void,
  isOutdated: (url: string) => boolean,
): (ignoringCache: boolean) => void {
  const mustBeginAnew = (url: string) => hasBootstrapToken(url) || isOutdated(url);
  contents.on('will-navigate', (event) => {
    const { url, isMainFrame } = event;
    if (!isMainFrame || url !== contents.getURL() || !mustBeginAnew(url)) return;
    event.preventDefault();
    load(url);
  });
  return async (ignoringCache) => {
    if (!(await canBeReplaced(contents))) return;
    const url = contents.getURL();
    if (mustBeginAnew(url)) load(url);
    else reloadAsItIs(contents, ignoringCache);
  };
}

export function reloadAsItIs(contents: WebContents, ignoringCache: boolean): void {
  if (ignoringCache) contents.reloadIgnoringCache();
  else contents.reload();
}
