/*
 * Turns a performed action and its result into the event that the host shows, and works out where
 * to show it. A visual hint, given as shares of the window's size, is preferred; without a usable
 * one, the element's own bounds serve. A pointer action's own point replaces the hinted one, as it
 * is spread later.
 */
import {
  type ComputerAction,
  type ComputerActionResult,
  ComputerActionType,
  type ComputerVisualHint,
} from '../actuator/proto/gen/computer_payload_pb.js';
import type { ActivityEvent, AgentMode } from './agents.ts';
import type { SurfaceElementTarget, SurfaceRect } from './driver/contract.ts';
import { actionKind, isPointerAction } from './operations.ts';

const { DRAG, SCROLL, AX_SCROLL } = ComputerActionType;

/** An action as the host shows it to the user. */
export function activityOf(
  action: ComputerAction,
  { ok, resolvedBundleId: appId }: ComputerActionResult,
  { bounds, windowBounds }: Partial<SurfaceElementTarget>,
  mode: AgentMode,
): ActivityEvent {
  const { type, visualHint, scrollDx: dx, scrollDy: dy } = action;
  const end = { x: action.toXPoints, y: action.toYPoints };
  // A drag is shown where it ends.
  const point = type === DRAG ? end : { x: action.xPoints, y: action.yPoints };
  return {
    kind: actionKind(action),
    mode,
    ok,
    ...(appId && { appId }),
    ...(hintedPlacement(visualHint, windowBounds, bounds) ?? (bounds && { bounds })),
    ...(isPointerAction(action) && { point }),
    ...((type === SCROLL || type === AX_SCROLL) && { scroll: { dx, dy } }),
  };
}

const bounded = (value: number, low: number, high: number) => Math.min(Math.max(value, low), high);
/**
 * NaN and infinity become the middle, 0.5, while 1.3 becomes 1.
 */
const share = (value: number) => (Number.isFinite(value) ? bounded(value, 0, 1) : 0.5);

/** Where in its window an element action is shown. */
export function hintedPlacement(
  hint: Pick<ComputerVisualHint, 'u' | 'v'> | undefined,
  window: SurfaceRect | undefined,
  element?: SurfaceRect,
): { point: { x: number; y: number }; bounds?: SurfaceRect } | undefined {
  if (!hint || !window || !(window.width > 0 && window.height > 0)) return undefined;
  const point = {
    x: window.x + share(hint.u) * window.width,
    y: window.y + share(hint.v) * window.height,
  };
  if (!element) return { point };
  const width = bounded(element.width, 0, window.width);
  const height = bounded(element.height, 0, window.height);
  // Keeps the rectangle inside the window while the point stays. With a window at x 100, 800 wide,
  // u 0.95 gives point 860; an element 200 wide would start at 760, so it moves to 700.
  const x = bounded(point.x - width / 2, window.x, window.x + window.width - width);
  const y = bounded(point.y - height / 2, window.y, window.y + window.height - height);
  return { point, bounds: { x, y, width, height } };
}
