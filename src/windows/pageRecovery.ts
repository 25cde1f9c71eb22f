import type { WebContents } from 'electron';
import { hasBootstrapToken } from '../languageServer/bootstrapToken.ts';

const MAX_RELOADS = 3;
/** A page that ran this long since its last crash may crash as often again. */
const SOUND_AFTER_MS = 60_000;

/** Loads a page again whose renderer has ended, unless that helps nothing. */
export function reloadAfterCrash(contents: WebContents, load: (url: string) => void): void {
  let reloads = 0;
  let lastCrash = 0;
  contents.on('render-process-gone', (_event, { reason, exitCode }) => {
    if (reason === 'clean-exit') return;
    console.error(`[HubWindow] The page's renderer has ended: ${reason} (code ${exitCode})`);
    if (Date.now() - lastCrash > SOUND_AFTER_MS) reloads = 0;
    lastCrash = Date.now();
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
  return (ignoringCache) => {
    const url = contents.getURL();
    if (mustBeginAnew(url)) load(url);
    else reloadAsItIs(contents, ignoringCache);
  };
}

export function reloadAsItIs(contents: WebContents, ignoringCache: boolean): void {
  if (ignoringCache) contents.reloadIgnoringCache();
  else contents.reload();
}
