import {
  type ComputerAction,
  ComputerActionType,
  type ComputerRequest,
  type ComputerUrlPolicy,
} from '../actuator/proto/gen/computer_payload_pb.js';
import type {
  ConfinementPolicy,
  ScrollLines,
  SurfaceDescription,
  SurfaceDisplay,
  SurfaceMouseAction,
} from './driver/contract.ts';
import {
  BACKGROUND_CONFINEMENT_VERSION,
  clamp,
  FOREGROUND_CONFINEMENT_VERSION,
  HANDLER_CONFINEMENT_VERSION,
  MAX_SCROLL_LINES,
} from './limits.ts';

const Type = ComputerActionType;

/**
 * What an action uses. Background actions only read an app, or use its accessibility elements. All others use the
 * user's screen, and those at a point of the display also the pointer.
 */
const USES: Readonly<Record<ComputerActionType, 'background' | 'screen' | 'point' | 'nothing'>> = {
  [Type.UNSPECIFIED]: 'screen',
  [Type.SCREENSHOT]: 'screen',
  [Type.CLICK]: 'point',
  [Type.DOUBLE_CLICK]: 'point',
  [Type.RIGHT_CLICK]: 'point',
  [Type.MOVE]: 'point',
  [Type.DRAG]: 'point',
  [Type.TYPE]: 'screen',
  [Type.KEY]: 'screen',
  // Only with a point does it move the pointer there.
  [Type.SCROLL]: 'screen',
  [Type.WAIT]: 'nothing',
  [Type.FOCUS_APP]: 'screen',
  [Type.BIND_APP]: 'background',
  [Type.AX_SNAPSHOT]: 'background',
  [Type.AX_PRESS]: 'background',
  [Type.AX_SET_VALUE]: 'background',
  [Type.AX_SELECT]: 'background',
  [Type.AX_SCROLL]: 'background',
  [Type.WINDOW_SCREENSHOT]: 'background',
};

const isBackgroundAction = ({ type }: ComputerAction) => USES[type] === 'background';

/** Whether an action uses the user's screen, pointer or keyboard. Unknown actions count as if they do. */
export const isForegroundAction = ({ type }: ComputerAction) =>
  USES[type] !== 'background' && USES[type] !== 'nothing';

/** Whether an action aims at a point of the display. */
export const isPointerAction = ({ type, hasPoint }: ComputerAction) =>
  USES[type] === 'point' || (type === Type.SCROLL && hasPoint);

export const isForegroundBatch = ({ foreground, actions }: ComputerRequest) =>
  foreground || actions.some(isForegroundAction);

export const hasBackgroundAction = ({ actions }: ComputerRequest) =>
  actions.some(isBackgroundAction);

/** The level of confinement without which a batch doesn't run. */
export const requiredConfinement = (request: ComputerRequest) =>
  hasBackgroundAction(request) ? BACKGROUND_CONFINEMENT_VERSION : FOREGROUND_CONFINEMENT_VERSION;

/** The highest level of app confinement that the surface and this layer support. `max` can lower it. */
export function confinementVersion(
  { appConfinementVersion: claimed }: SurfaceDescription,
  max?: number,
): number {
  const isLevel = (value: number | undefined): value is number =>
    value !== undefined && Number.isInteger(value) && value >= 0;
  const level = isLevel(claimed) ? Math.min(claimed, HANDLER_CONFINEMENT_VERSION) : 0;
  return isLevel(max) ? Math.min(level, max) : level;
}

/** An action's name towards the host, such as `ax_press`. */
export const actionKind = ({ type }: ComputerAction) => (Type[type] ?? 'unspecified').toLowerCase();

/** Whether the display may have changed since the request's points were chosen. */
export function geometryChanged(request: ComputerRequest, live: SurfaceDisplay): boolean {
  const {
    expectedDisplayId: id,
    expectedWidthPoints: width,
    expectedHeightPoints: height,
  } = request;
  // A first screenshot knows no display yet.
  if (!id && !width && !height) return request.actions.some(isPointerAction);
  if (id && id !== live.displayId) return true;
  return Math.abs(width - live.widthPoints) > 0.5 || Math.abs(height - live.heightPoints) > 0.5;
}

export function toDriverPolicy(
  allowedAppIds: Iterable<string>,
  urlPolicy: ComputerUrlPolicy | undefined,
): ConfinementPolicy {
  const policy: ConfinementPolicy = { allowedAppIds: [...allowedAppIds] };
  if (urlPolicy) {
    const { enforce, epoch, policyBlockedDomains } = urlPolicy;
    policy.pagePolicy = {
      enforce,
      epoch: Number(epoch),
      blockedDomains: [...policyBlockedDomains],
    };
  }
  return policy;
}

/** A call of the surface driver: `kind` is the driver's method. */
export type DriverCall =
  | { kind: 'mouse'; action: SurfaceMouseAction }
  | { kind: 'key'; keys: string }
  | { kind: 'text'; text: string }
  | { kind: 'focusApp'; app: string }
  | { kind: 'bindApp'; app: string }
  | { kind: 'axSnapshot'; appId: string; includeMenubar: boolean; windowId?: number }
  | { kind: 'axPress' | 'axSelect'; ref: string }
  | { kind: 'axSetValue'; ref: string; text: string; confirm: boolean }
  | { kind: 'axScroll'; ref: string; lines: ScrollLines }
  | { kind: 'windowScreenshot'; appId: string; windowId?: number };

/**
 * The driver call that performs an action. None for waits and screenshots, which the batch itself sees to, nor for
 * types that only a newer language server knows.
 */
export function driverCallFor(action: ComputerAction): DriverCall | undefined {
  const { xPoints: x, yPoints: y, app, ref, text } = action;
  const modifiers = [...action.modifiers];
  const window = action.windowId ? { windowId: action.windowId } : {};
  const mouse = (action: SurfaceMouseAction): DriverCall => ({ kind: 'mouse', action });
  const lines = {
    deltaXLines: clamp(action.scrollDx, -MAX_SCROLL_LINES, MAX_SCROLL_LINES),
    deltaYLines: clamp(action.scrollDy, -MAX_SCROLL_LINES, MAX_SCROLL_LINES),
  };
  switch (action.type) {
    case Type.CLICK:
      return mouse({ type: 'click', x, y, modifiers });
    case Type.DOUBLE_CLICK:
      return mouse({ type: 'click', x, y, clickCount: 2, modifiers });
    case Type.RIGHT_CLICK:
      return mouse({ type: 'click', x, y, button: 'right', modifiers });
    case Type.MOVE:
      return mouse({ type: 'move', x, y });
    case Type.DRAG: {
      const { toXPoints: toX, toYPoints: toY } = action;
      return mouse({ type: 'drag', x, y, toX, toY, modifiers });
    }
    case Type.SCROLL:
      return mouse({ type: 'scroll', ...lines, modifiers, ...(action.hasPoint && { x, y }) });
    case Type.TYPE:
      return { kind: 'text', text };
    case Type.KEY:
      return { kind: 'key', keys: action.keys };
    case Type.FOCUS_APP:
      return { kind: 'focusApp', app };
    case Type.BIND_APP:
      return { kind: 'bindApp', app };
    case Type.AX_SNAPSHOT:
      return { kind: 'axSnapshot', appId: app, includeMenubar: action.includeMenubar, ...window };
    case Type.AX_PRESS:
      return { kind: 'axPress', ref };
    case Type.AX_SET_VALUE:
      return { kind: 'axSetValue', ref, text, confirm: action.confirm };
    case Type.AX_SELECT:
      return { kind: 'axSelect', ref };
    case Type.AX_SCROLL:
      return { kind: 'axScroll', ref, lines };
    case Type.WINDOW_SCREENSHOT:
      return { kind: 'windowScreenshot', appId: app, ...window };
    case Type.SCREENSHOT:
    case Type.WAIT:
    case Type.UNSPECIFIED:
      return undefined;
    default:
      action.type satisfies never;
      return undefined;
  }
}
