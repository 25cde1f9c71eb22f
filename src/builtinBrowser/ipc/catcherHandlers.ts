/**
 * Three-layer windows: what the page on top reports of the pointer, and the Hub page of what lies
 * below it. Nobody gets an answer.
 */
import { isRemoteContents } from '../../windows/backends.ts';
import type { Guard, Handler, Handlers } from '../../windows/ipc/registerHandlers.ts';
import { isMainFrame } from '../../windows/ipc/senders.ts';
import {
  type HubWindow,
  resolveHubWindowFromCatcherWebContents,
  resolveHubWindowFromWebContents,
} from '../../windows/registry.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import {
  isHoleState,
  isPinch,
  isPointerDown,
  isPointerMove,
  isPointerUp,
  isProbeResponse,
  isWheel,
  parseCatcherDragPayload,
} from './catcherMessages.ts';

export const catcherPageOnly: Guard = (_channel, event) => {
  const { sender } = event;
  const isLocalPage = isMainFrame(event) && !isRemoteContents(sender);
  if (!isLocalPage || !resolveHubWindowFromCatcherWebContents(sender)) {
    throw new Error('Unauthorized WCV IPC caller');
  }
};

type Is<Payload> = (value: unknown) => value is Payload;

export function catcherHandlers(controller: WcvZOrderController): Handlers {
  const fromCatcher =
    <Payload>(
      isValid: Is<Payload>,
      handle: (window: HubWindow, payload: Payload) => unknown,
    ): Handler =>
    ({ sender }, payload) => {
      const window = resolveHubWindowFromCatcherWebContents(sender);
      if (window && isValid(payload)) handle(window, payload);
    };

  /** They matter only while the window has a catcher. */
  const fromHubPage =
    <Payload>(
      isValid: Is<Payload>,
      handle: (window: HubWindow, payload: Payload) => unknown,
    ): Handler =>
    (event, payload) => {
      const window = resolveHubWindowFromWebContents(event.sender);
      if (!window || !isMainFrame(event) || !controller.liveCatcher(window)) return;
      if (isValid(payload)) handle(window, payload);
    };

  return {
    'wcv:hub-cursor-hole-state': fromHubPage(isHoleState, (window, report) =>
      controller.handleHubCursorHoleState(window, report),
    ),
    'wcv:hub-probe-point-response': fromHubPage(isProbeResponse, (window, response) =>
      controller.handleHubProbePointResponse(window, response),
    ),
    'wcv:catcher-pointer-down': fromCatcher(isPointerDown, (window, press) =>
      controller.handleCatcherPointerDown(window, press),
    ),
    'wcv:catcher-pointer-move': fromCatcher(isPointerMove, (window, move) =>
      controller.handleCatcherPointerMove(window, move),
    ),
    'wcv:catcher-pointer-up': fromCatcher(isPointerUp, (window, release) =>
      controller.handleCatcherPointerUp(window, release),
    ),
    'wcv:catcher-pointer-leave': ({ sender }) => {
      const window = resolveHubWindowFromCatcherWebContents(sender);
      if (window) controller.handleCatcherPointerLeave(window);
    },
    'wcv:catcher-wheel': fromCatcher(isWheel, (window, wheel) =>
      controller.handleCatcherWheel(window, wheel),
    ),
    'wcv:catcher-pinch': fromCatcher(isPinch, (window, pinch) =>
      controller.handleCatcherPinch(window, pinch),
    ),
    'wcv:catcher-drag': ({ sender }, payload) => {
      const window = resolveHubWindowFromCatcherWebContents(sender);
      const drag = parseCatcherDragPayload(payload);
      if (window && drag) void controller.handleCatcherDrag(window, drag);
    },
  };
}
