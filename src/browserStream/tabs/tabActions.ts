/** Actions of remote viewers on a tab, read from their requests and from messages of their data channels. */
import {
  BrowserViewerControlAction as Action,
  type BrowserViewerRequest_Control as Control,
} from '../../actuator/proto/gen/browser_viewer_pb.js';
import type { CaptureViewerMessage } from '../wire/channelMessages.ts';
import {
  toCdpInputAction,
  type ViewerInputAction,
  validateProtoInputEvent,
} from '../wire/inputEvents.ts';
import { validateBrowserViewerNavigateUrl } from '../wire/navigateUrl.ts';

export type TabAction =
  ViewerInputAction | { type: 'reload' } | { type: 'navigate'; url: string } | { type: 'stop' };

type PlainAction = Exclude<Action, Action.NAVIGATE | Action.INPUT_EVENT>;

const PLAIN_ACTIONS: Readonly<Record<PlainAction, TabAction | undefined>> = {
  [Action.UNSPECIFIED]: undefined,
  [Action.STOP]: { type: 'stop' },
  [Action.BACK]: { type: 'history', direction: 'back' },
  [Action.FORWARD]: { type: 'history', direction: 'forward' },
  [Action.RELOAD]: { type: 'reload' },
};

/** The action of a request; undefined if a field is invalid, or belongs to another action. */
export function parseControlOperation({ action, url, inputEvent }: Control): TabAction | undefined {
  if (action === Action.NAVIGATE) {
    return !inputEvent && validateBrowserViewerNavigateUrl(url)
      ? { type: 'navigate', url }
      : undefined;
  }
  if (url) return undefined;
  if (action !== Action.INPUT_EVENT) return inputEvent ? undefined : PLAIN_ACTIONS[action];
  const event = inputEvent && validateProtoInputEvent(inputEvent);
  return event && toCdpInputAction(event);
}

/** The action of a data channel's message; undefined if the tab may not open the address in it. */
export function actionOfMessage(message: CaptureViewerMessage): TabAction | undefined {
  switch (message.type) {
    case 'stop':
    case 'reload':
      return { type: message.type };
    case 'back':
    case 'forward':
      return { type: 'history', direction: message.type };
    case 'navigate': {
      const { url } = message;
      return validateBrowserViewerNavigateUrl(url) ? { type: 'navigate', url } : undefined;
    }
    case 'input_event':
      return toCdpInputAction(message.event);
  }
}

/**
 * Merges two moves, or two turns of the wheel, into one; undefined for other actions. A page takes one of
 * them a frame, and mice report more: clicks that wait behind them would come late, and then be dropped.
 */
export function mergeActions(earlier: TabAction, later: TabAction): TabAction | undefined {
  if (earlier.type !== 'mouse' || later.type !== 'mouse') return undefined;
  const [before, after] = [earlier.params, later.params];
  if (before.type !== after.type) return undefined;
  if (after.type === 'mouseMoved') return later;
  if (after.type !== 'mouseWheel' || before.modifiers !== after.modifiers) return undefined;
  const [deltaX, deltaY] = (['deltaX', 'deltaY'] as const).map(
    (side) => (before[side] ?? 0) + (after[side] ?? 0),
  );
  return { type: 'mouse', params: { ...after, deltaX, deltaY } };
}
