/**
 * Messages about the pointer in three-layer windows: from the catcher's page, which has it over a tab,
 * and from the Hub page, which knows whether it covers the tab there. None is answered.
 */
import type { WebContents } from 'electron';
import { isRemoteContents } from '../../windows/backends.ts';
import type { Guard, Handler, Handlers } from '../../windows/ipc/channelHandlers.ts';
import { isMainFrame } from '../../windows/ipc/senders.ts';
import {
  resolveHubWindowFromCatcherWebContents,
  resolveHubWindowFromWebContents,
} from '../../windows/registry.ts';
import type { WindowCatcher } from '../stack/windowCatcher.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import {
  isHoleClick,
  isHoleState,
  isPinch,
  isPointerDown,
  isPointerMove,
  isPointerUp,
  isProbeResponse,
  isWheel,
  parseCatcherDragPayload,
} from './catcherMessages.ts';

/**
 * Passes only messages from the main frame of a local page that is the catcher of a Hub window,
 * and throws for all others. All three conditions are needed: an embedded frame, for instance,
 * shares the `sender` of the page around it.
 */
export const catcherPageOnly: Guard = (_channel, event) => {
  const { sender } = event;
  const isLocalPage = isMainFrame(event) && !isRemoteContents(sender);
  if (!isLocalPage || !resolveHubWindowFromCatcherWebContents(sender)) {
    throw new Error('Unauthorized WCV IPC caller');
  }
};

type Is<Payload> = (value: unknown) => value is Payload;

/**
 * Builds the handlers by channel name. Each finds the window through the sender and not through
 * the payload, so a page can only speak for its own window. The catcher is looked up anew for each
 * message, since a window may have none.
 */
export function catcherHandlers(controller: WcvZOrderController): Handlers {
  const catcherFor = (page: WebContents) => {
    const window = resolveHubWindowFromCatcherWebContents(page);
    return window && controller.stackOf(window).catcher;
  };
  // Wraps a handler so that it runs only with a catcher and a payload that passes its check.
  // Otherwise the message is dropped silently, without an error to the page.
  const fromCatcher =
    <Payload>(
      isValid: Is<Payload>,
      handle: (catcher: WindowCatcher, payload: Payload) => unknown,
    ): Handler =>
    ({ sender }, payload) => {
      const catcher = catcherFor(sender);
      if (catcher && isValid(payload)) handle(catcher, payload);
    };

  /** Messages of the Hub page, which are dropped in windows without a catcher. */
  const fromHubPage =
    <Payload>(
      isValid: Is<Payload>,
      handle: (catcher: WindowCatcher, payload: Payload) => unknown,
    ): Handler =>
    (event, payload) => {
      const window = resolveHubWindowFromWebContents(event.sender);
      // The main frame is checked here because frames inside the Hub page send with the same
      // `sender`.
      const catcher = window && isMainFrame(event) ? controller.stackOf(window).catcher : undefined;
      if (catcher && isValid(payload)) handle(catcher, payload);
    };

  return {
    'wcv:hub-cursor-hole-state': fromHubPage(isHoleState, (catcher, report) =>
      catcher.handleHubCursor(report),
    ),
    'wcv:hub-hole-click': fromHubPage(isHoleClick, ({ presses }, { dipX, dipY, clickCount }) =>
      presses.deliverMissedClick({ x: dipX, y: dipY }, clickCount),
    ),
    'wcv:hub-probe-point-response': fromHubPage(isProbeResponse, (catcher, response) =>
      catcher.handleProbeResponse(response),
    ),
    'wcv:catcher-pointer-down': fromCatcher(isPointerDown, (catcher, press) =>
      catcher.presses.down(press),
    ),
    'wcv:catcher-pointer-move': fromCatcher(isPointerMove, (catcher, move) =>
      catcher.presses.move(move),
    ),
    'wcv:catcher-pointer-up': fromCatcher(isPointerUp, (catcher, release) =>
      catcher.presses.up(release),
    ),
    'wcv:catcher-pointer-leave': ({ sender }) => {
      // This message carries no payload, so there is nothing to validate.
      catcherFor(sender)?.presses.leave();
    },
    'wcv:catcher-wheel': fromCatcher(isWheel, (catcher, wheel) => catcher.presses.wheel(wheel)),
    'wcv:catcher-pinch': fromCatcher(isPinch, (catcher, pinch) => catcher.presses.pinch(pinch)),
    'wcv:catcher-drag': ({ sender }, payload) => {
      // Parsed and not just checked, because the step that is handled can differ from the one
      // sent: a drop over the limits comes back as a "leave".
      const drag = parseCatcherDragPayload(payload);
      // Nothing waits for the promise, so the next message may be handled before this step is
      // done.
      if (drag) void catcherFor(sender)?.drags.handle(drag);
    },
  };
}
