/** The position of a frame: the path to its element, and its rectangle in the page. */
import { isRecord } from '../../util/isRecord.ts';

const MAX_PATH_STEPS = 512;

/** The path from a document down to one of its elements, through shadow roots and frames of the same origin. */
export type DomPath = DomPathStep[];
export type DomPathStep = { kind: 'child'; index: number } | { kind: 'shadow' } | { kind: 'frame' };

/** A frame's rectangle in CSS pixels. */
export interface FrameViewportRect {
  x: number;
  y: number;
  width: number;
  height: number;
  visible: boolean;
}

export interface OwnerGeometry {
  domPath: DomPath;
  rect: FrameViewportRect;
}

/** Whether the value can be the path of a frame's element. */
export const isValidDomPath = (value: unknown): value is DomPath =>
  Array.isArray(value) &&
  value.length >= 1 &&
  value.length <= MAX_PATH_STEPS &&
  value.every(isValidStep);

function isValidStep(step: unknown): boolean {
  if (!isRecord(step)) return false;
  if (step.kind !== 'child') return step.kind === 'shadow' || step.kind === 'frame';
  return Number.isInteger(step.index) && Number(step.index) >= 0;
}

/**
 * Converts a rectangle within a frame to the coordinates of that frame's own rectangle. Nothing is scaled: a
 * frame that is rotated or scaled counts as invisible already.
 */
export function composeFrameViewportRect(
  scope: FrameViewportRect,
  local: FrameViewportRect,
): FrameViewportRect {
  const { x, y, width, height } = local;
  const visible =
    scope.visible &&
    local.visible &&
    Math.min(scope.width, scope.height, width, height) >= 1 &&
    x + width > 0 &&
    y + height > 0 &&
    x < scope.width &&
    y < scope.height;
  return { x: scope.x + x, y: scope.y + y, width, height, visible };
}
