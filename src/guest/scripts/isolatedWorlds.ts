/**
 * All scripts in guest pages run through this module: in isolated worlds, which share the page's document but
 * none of its globals, or in the page's own world. A page that has no document yet, or is loading one, can't
 * run any.
 */
import { MessageChannelMain, type WebContents, type WebFrameMain, type WebSource } from 'electron';
import { frameSessionsOf } from '../frameSessions.ts';
import { type FrameRun, type FrameRunResult, RUN_IN_FRAME_CHANNEL } from './frameMessages.ts';

/**
 * World of the popup guard, its flag for file choosers, and the scripts that leave fullscreen and close native
 * popups.
 */
export const POPUP_GUARD_ISOLATED_WORLD_ID = 9_997;
/** World of the script that reads a page's icon links. */
export const FAVICON_ISOLATED_WORLD_ID = 9_998;

/**
 * How long scripts wait for a document to finish loading. After that they run anyway: one of its pictures may
 * never come.
 */
const DOCUMENT_LOAD_TIMEOUT_MS = 10_000;
/** Pages whose current document has loaded for longer than that. */
const pagesWithSlowDocument = new WeakSet<WebContents>();

/** One wait for each page, shared by all scripts: a slow page may collect many. */
const sharedWaits = new WeakMap<WebContents, Promise<void>>();

/** Runs scripts in an isolated world of the main frame, and resolves with the value of the last one. */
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

/** Runs a script in the page's own world. */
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
 * Runs scripts in any frame of a guest, through the preload script of its frames. Doesn't wait for the frame's
 * document, and rejects when the frame goes away.
 */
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
      noteSlowDocument(contents);
      settle();
    };
    const timer = setTimeout(settleWithDocument, DOCUMENT_LOAD_TIMEOUT_MS).unref();
    const restart = () => void timer.refresh();
    contents.on('did-navigate', restart);
    contents.on('did-stop-loading', settle);
    contents.on('destroyed', settle);
  });
  sharedWaits.set(contents, wait);
  return wait;
}

function noteSlowDocument(contents: WebContents): void {
  if (pagesWithSlowDocument.has(contents)) return;
  pagesWithSlowDocument.add(contents);
  contents.once('did-navigate', () => pagesWithSlowDocument.delete(contents));
}

async function runWhenReady(
  contents: WebContents,
  world: string,
  run: () => Promise<unknown>,
): Promise<unknown> {
  // Checked again after each wait: the first load may have failed, or another one have begun.
  while (!contents.isDestroyed() && !canExecuteJs(contents)) {
    await waitForWebContentsCanExecuteJs(contents);
  }
  if (contents.isDestroyed()) {
    throw new Error(`WebContents was destroyed before ${world} script could execute`);
  }
  return frameSessionsOf(contents).whileAlive('', run);
}

/** Whether scripts can run now, in a document that isn't about to be replaced. */
export function canExecuteJs(contents: WebContents): boolean {
  if (contents.getURL() === '') return false;
  const isSlow = pagesWithSlowDocument.has(contents) && !contents.isWaitingForResponse();
  return isSlow || !contents.isLoadingMainFrame();
}
