import type { WebContents } from 'electron';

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
