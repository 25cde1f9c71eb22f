/** Decides which pages may run scripts in the jail, and ends the runs of pages that go away. */
import type {
  Event,
  WebContents,
  WebContentsDidStartNavigationEventParams,
  WebFrameMain,
} from 'electron';
import { isMainFrame } from '../../windows/ipc/senders.ts';
import { getHubWebContents, getHubWindows } from '../../windows/registry.ts';
import { failResult, type ScriptJailOutcome } from './jailOutcome.ts';

type AbortCallback = (outcome: ScriptJailOutcome) => void;

/**
 * Exists as long as at least one callback is registered. `stop` removes the page's listeners and
 * the map entry together.
 */
interface SenderWatcher {
  callbacks: Set<AbortCallback>;
  stop(): void;
}

/** One watcher for each page, however many runs it has. */
const senderWatchers = new Map<WebContents, SenderWatcher>();

/** Throws unless the sender is the main frame of a window's Hub page. */
export function assertAuthorizedJailSender(
  sender: WebContents | undefined,
  senderFrame: WebFrameMain | null,
): void {
  const reason = whyUnauthorized(sender, senderFrame);
  if (reason) throw new Error(`Unauthorized script-jail sender: ${reason}`);
}

function whyUnauthorized(
  sender: WebContents | undefined,
  senderFrame: WebFrameMain | null,
): string | undefined {
  // Has to come first, as the checks below call methods of the page.
  if (!sender || sender.isDestroyed()) return 'WebContents is missing or destroyed';
  const type = sender.getType();
  if (type !== 'window') return `expected type "window", got "${type}"`;
  if (!isMainFrame({ sender, senderFrame })) return 'subframe cannot invoke script jail';
  const isHubPage = getHubWindows().some((window) => getHubWebContents(window) === sender);
  return isHubPage ? undefined : 'WebContents is not an active Hub BrowserWindow';
}

/** Calls back when the page navigates, crashes or closes. Returns the unsubscribe function. */
export function registerSenderAbortCallback(
  sender: WebContents,
  callback: AbortCallback,
): () => void {
  // Further runs of the same page join its watcher, so the number of event listeners on the page
  // doesn't grow with its runs.
  const watcher = senderWatchers.get(sender) ?? watchSender(sender);
  watcher.callbacks.add(callback);
  return () => {
    // `delete` is true only the first time, so a repeated unsubscribe does nothing. It can't stop
    // a newer watcher of the same page either.
    if (watcher.callbacks.delete(callback) && watcher.callbacks.size === 0) watcher.stop();
  };
}

function watchSender(sender: WebContents): SenderWatcher {
  const callbacks = new Set<AbortCallback>();
  // Leaves the callbacks registered. Whoever registered one must still unsubscribe it, or the
  // watcher stays.
  const abort = (reason: string) => {
    const outcome = failResult('SCRIPT_ABORTED', reason);
    // The copy fixes who is called: a callback that is unsubscribed during the loop still gets the
    // outcome, and one added meanwhile doesn't.
    for (const callback of [...callbacks]) callback(outcome);
  };
  const destroyed = () => abort('Requesting sender WebContents was destroyed');
  const exited = () => abort('Requesting sender renderer process exited');
  const navigated = (navigation: Event<WebContentsDidStartNavigationEventParams>) => {
    const { isMainFrame, isSameDocument } = navigation;
    // A change of the fragment or a history entry keeps the document and its scripts alive, and a
    // subframe's navigation doesn't replace the page, so neither ends a run.
    if (isMainFrame && !isSameDocument) abort('Requesting sender WebContents navigated');
  };
  sender.on('destroyed', destroyed);
  sender.on('render-process-gone', exited);
  sender.on('did-start-navigation', navigated);
  // Has to pass the same function objects as above, since `off` finds listeners by identity.
  const stop = () => {
    senderWatchers.delete(sender);
    sender.off('destroyed', destroyed);
    sender.off('render-process-gone', exited);
    sender.off('did-start-navigation', navigated);
  };
  const watcher = { callbacks, stop };
  senderWatchers.set(sender, watcher);
  return watcher;
}
