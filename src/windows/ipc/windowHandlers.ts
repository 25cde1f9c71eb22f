/*
 * Carries out what pages ask of their window: its state, title bar colours, zoom and developer
 * tools. Each call finds the window anew from the sender; where `windowForSender` finds none, the
 * call does nothing, or answers false for `window:is-maximized`. Developer tools also depend on
 * which frame has sent the event.
 */
import type { IpcMainEvent, TitleBarOverlayOptions, WebContents } from 'electron';
import { remoteBackendOf } from '../backends.ts';
import { getHubWebContents, type HubWindow, hasCustomWindowControls } from '../registry.ts';
import { isDebugConsoleEnabled } from '../windowControls.ts';
import { titleBarOverlayHeight } from '../windowGeometry.ts';
import { applyHubWindowZoom, type ZoomAction } from '../zoom.ts';
import type { Handlers, SenderEvent } from './channelHandlers.ts';
import { getTargetHubWindow, isLocalHubTopFrame, isMainFrame, windowForSender } from './senders.ts';

/** Handlers by which pages control their window. */
export const windowHandlers: Handlers = {
  'window:minimize': ({ sender }) => windowForSender(sender)?.minimize(),
  'window:maximize': ({ sender }) => shownWindow(sender)?.maximize(),
  'window:unmaximize': ({ sender }) => shownWindow(sender)?.unmaximize(),
  'window:close': ({ sender }) => windowForSender(sender)?.close(),
  'window:is-maximized': ({ sender }) => windowForSender(sender)?.isMaximized() ?? false,
  'window:set-title-bar-overlay': setTitleBarOverlay,
  'window:toggle-devtools': toggleDevTools,
  'window:zoom-in': (event) => zoom(event, 'in'),
  'window:zoom-out': (event) => zoom(event, 'out'),
  'window:reset-zoom': (event) => zoom(event, 'reset'),
};

/** The sender's window, unless it is hidden or minimised: maximising would bring it up over other windows. */
function shownWindow(sender: WebContents): HubWindow | undefined {
  const window = windowForSender(sender);
  // Without a window `window?.isVisible()` is undefined, so the result is undefined too and the
  // callers' `?.` skips the call.
  return window?.isVisible() && !window.isMinimized() ? window : undefined;
}

function setTitleBarOverlay({ sender }: SenderEvent, options: unknown): void {
  const window = windowForSender(sender);
  // There is no overlay on macOS, nor in windows whose page draws the buttons.
  if (!window || process.platform === 'darwin' || hasCustomWindowControls(window)) return;
  // A page may send no options: null and undefined become an empty object, which can be
  // destructured.
  const { color, symbolColor, height: asked } = (options ?? {}) as TitleBarOverlayOptions;
  const height = titleBarOverlayHeight(asked);
  // The key is left out when there is no height to set, rather than passed as undefined.
  window.setTitleBarOverlay({ color, symbolColor, ...(height !== undefined && { height }) });
}

function toggleDevTools(event: SenderEvent): void {
  const { sender } = event;
  // A page of a remote backend has to ask from its main frame, any other from the top frame of the
  // local Hub.
  const mayAsk = remoteBackendOf(sender) ? isMainFrame(event) : isLocalHubTopFrame(event);
  if (!mayAsk || !isDebugConsoleEnabled()) return;
  const page = getHubWebContents(windowForSender(sender));
  if (page && !page.isDestroyed()) page.toggleDevTools();
}

const zoom = ({ sender }: IpcMainEvent, action: ZoomAction) =>
  applyHubWindowZoom(getTargetHubWindow(sender), action);
