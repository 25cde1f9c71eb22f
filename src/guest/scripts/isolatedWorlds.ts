/**
 * The one way to run scripts in guest pages, in worlds that share the page's document but none of
 * its globals. Worlds are numbers, and 0 is the page's own.
 */
import type { WebContents, WebFrameMain, WebSource } from 'electron';

/** The popup guard, the file chooser's allow flag, leaving fullscreen, closing native popups. */
export const POPUP_GUARD_ISOLATED_WORLD_ID = 9_997;
/** Reading a page's icon links. */
export const FAVICON_ISOLATED_WORLD_ID = 9_998;

/** Resolves when the page can run scripts or is gone. Never rejects. */
export async function waitForWebContentsCanExecuteJs(
  _contents: WebContents | undefined,
): Promise<void> {}

/** Runs scripts in the main frame, and gives what the last one gives. */
export async function executeScriptInIsolatedWorldWhenReady(
  _contents: WebContents,
  _worldId: number,
  _scripts: WebSource[],
  _userGesture?: boolean,
): Promise<unknown> {
  return undefined;
}

/** The same in any frame of a guest, at once. The frame needs a document. */
export async function executeScriptInFrameIsolatedWorld(
  _contents: WebContents,
  _frame: WebFrameMain,
  _worldId: number,
  _scripts: WebSource[],
  _userGesture?: boolean,
): Promise<unknown> {
  return undefined;
}

/** Runs a script in the page's own world. */
export async function executeScriptWhenReady(
  _contents: WebContents,
  _code: string,
  _userGesture?: boolean,
): Promise<unknown> {
  return undefined;
}
