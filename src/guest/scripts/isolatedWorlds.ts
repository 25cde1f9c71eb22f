/**
 * The one way to run scripts in guest pages: in worlds that share the page's document but none of its
 * globals, or in the page's own. A page that has no document yet, or loads one, can't run any.
 */
import { MessageChannelMain, type WebContents, type WebFrameMain, type WebSource } from 'electron';
import { frameSessionsOf } from '../frameSessions.ts';
import { type FrameRun, type FrameRunResult, RUN_IN_FRAME_CHANNEL } from './frameRuns.ts';

/** The popup guard, the file chooser's allow flag, leaving fullscreen, closing native popups. */
export const POPUP_GUARD_ISOLATED_WORLD_ID = 9_997;
/** Reading a page's icon links. */
export const FAVICON_ISOLATED_WORLD_ID = 9_998;

/** A document that has been there for so long can run scripts, though a picture in it may never come. */
const DOCUMENT_LIMIT_MS = 10_000;
/** Pages with such a document, until the next one. */
const pagesWithOldDocument = new WeakSet<WebContents>();

/** One for each page, however many wait: a long load collects a run for every change of layers. */
const sharedWaits = new WeakMap<WebContents, Promise<void>>();

/** Runs scripts in the main frame, and gives what the last one gives. */
export const executeScriptInIsolatedWorldWhenReady = (
  contents: WebContents,
  worldId: number,
  scripts: WebSource[],
  userGesture?: boolean,
): Promise<unknown> =>
  runWhenReady(contents, 'isolated-world', () =>
    contents.isLoadingMainFrame()
      ? runInFrame(contents.mainFrame, { worldId, scripts, userGesture })
      : contents.executeJavaScriptInIsolatedWorld(worldId, scripts, userGesture),
  );

/** Runs a script in the main frame's own world. */
export const executeScriptWhenReady = (
  contents: WebContents,
  code: string,
  userGesture?: boolean,
): Promise<unknown> =>
  runWhenReady(contents, 'main-world', () =>
    (contents.isLoadingMainFrame() ? contents.mainFrame : contents).executeJavaScript(
      code,
      userGesture,
    ),
  );

/**
 * Runs scripts in any frame of a guest, through the frame script that guests carry. Doesn't wait for
 * the frame's document, and fails when the frame goes away.
 */
export const executeScriptInFrameIsolatedWorld = (
  frame: WebFrameMain,
  worldId: number,
  scripts: WebSource[],
  userGesture?: boolean,
): Promise<unknown> => runInFrame(frame, { worldId, scripts, userGesture });

export function runInFrame(frame: WebFrameMain, run: FrameRun): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const { port1: answers, port2: asked } = new MessageChannelMain();
    answers.on('message', ({ data }) => {
      const result: FrameRunResult = data;
      if ('error' in result) reject(new Error(result.error));
      else resolve(result.value);
      answers.close();
    });
    answers.on('close', () => reject(new Error('The frame went away before its script had run')));
    answers.start();
    frame.postMessage(RUN_IN_FRAME_CHANNEL, run, [asked]);
  });
}

/** Resolves when the page can run scripts or is gone. Never rejects. */
export function waitForWebContentsCanExecuteJs(contents: WebContents | undefined): Promise<void> {
  if (!contents || contents.isDestroyed() || canExecuteJs(contents)) return Promise.resolve();
  const pending = sharedWaits.get(contents);
  if (pending) return pending;
  const wait = new Promise<void>((resolve) => {
    const settle = () => {
      clearTimeout(timer);
      contents.off('did-navigate', restart);
      contents.off('did-stop-loading', settle);
      contents.off('destroyed', settle);
      sharedWaits.delete(contents);
      resolve();
    };
    const settleWithDocument = () => {
      if (contents.getURL() === '' || contents.isWaitingForResponse()) return restart();
      noteOldDocument(contents);
      settle();
    };
    const timer = setTimeout(settleWithDocument, DOCUMENT_LIMIT_MS).unref();
    const restart = () => void timer.refresh();
    contents.on('did-navigate', restart);
    contents.on('did-stop-loading', settle);
    contents.on('destroyed', settle);
  });
  sharedWaits.set(contents, wait);
  return wait;
}

function noteOldDocument(contents: WebContents): void {
  if (pagesWithOldDocument.has(contents)) return;
  pagesWithOldDocument.add(contents);
  contents.once('did-navigate', () => pagesWithOldDocument.delete(contents));
}

async function runWhenReady(
  contents: WebContents,
  world: string,
  run: () => Promise<unknown>,
): Promise<unknown> {
  // Again after each wait: the first load may have failed, or another one have begun.
  while (!contents.isDestroyed() && !canExecuteJs(contents)) {
    await waitForWebContentsCanExecuteJs(contents);
  }
  if (contents.isDestroyed()) {
    throw new Error(`WebContents was destroyed before ${world} script could execute`);
  }
  return frameSessionsOf(contents).whileAlive('', run);
}

/** Whether the page has a document that scripts are meant for, and not for the one after it. */
export function canExecuteJs(contents: WebContents): boolean {
  if (contents.getURL() === '') return false;
  const isOld = pagesWithOldDocument.has(contents) && !contents.isWaitingForResponse();
  return isOld || !contents.isLoadingMainFrame();
}
