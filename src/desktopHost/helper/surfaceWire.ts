/** Converts between the surface's records and the desktop helper's messages, which may hold anything. */
import {
  type ComputerActor,
  ComputerDriverError,
  type ConfinementPolicy,
  type SurfaceDisplay,
  type SurfaceElementTarget,
  type SurfaceFocusedApp,
  type SurfaceMouseAction,
  type SurfacePageReport,
  type SurfaceRect,
  type SurfaceWindow,
} from '../../computerActuator/driver/contract.ts';
import { isRecord } from '../../util/isRecord.ts';
import type { AgentRequestName } from '../preview/previewTargets.ts';
import type { HelperReply } from './helperChild.ts';
import { numberOf, someText, textOf, uint32Of } from './helperValues.ts';

export const INPUT_TIMEOUT_MS = 10_000;
const TYPING_MS_PER_CHARACTER = 60;
/** More time for a line break or a tab: the helper presses its key and checks the focus twice. */
const TYPING_MS_PER_KEY = 300;
/**
 * Two to 64 capital letters and underscores, beginning with a letter: SCREEN_LOCKED passes, but
 * "Locked" and "A1" don't.
 */
const REASON = /^[A-Z][A-Z_]{1,63}$/;

export interface PolicyArgs {
  allowed_bundle_ids: string[];
  url_policy?: { enforce: boolean; epoch: number; policy_blocked_domains: string[] };
}

export function policyArgs({ allowedAppIds, pagePolicy }: ConfinementPolicy): PolicyArgs {
  // Without a page policy the url_policy key is left out altogether, which differs from sending
  // one that isn't enforced.
  if (!pagePolicy) return { allowed_bundle_ids: allowedAppIds };
  const { enforce, epoch, blockedDomains } = pagePolicy;
  return {
    allowed_bundle_ids: allowedAppIds,
    url_policy: { enforce, epoch, policy_blocked_domains: blockedDomains },
  };
}

/** Empty if the call is made for no agent. */
export function actorArgs(actor: Partial<ComputerActor> | undefined): { actor?: object } {
  // An empty id counts as no agent too.
  if (!actor?.id) return {};
  const { id, label, colorIndex: color_index } = actor;
  // An empty label is dropped, but color index 0 is kept, as it is compared with undefined rather
  // than tested for truth.
  return {
    actor: { id, ...(label && { label }), ...(color_index !== undefined && { color_index }) },
  };
}

export function mouseOp(action: SurfaceMouseAction): { op: AgentRequestName; fields: object } {
  // Handled before the modifiers are read, so a move is sent without any.
  if (action.type === 'move') return { op: 'move', fields: { x: action.x, y: action.y } };
  const modifiers = [...action.modifiers];
  if (action.type === 'scroll') {
    const { x, y, deltaXLines: dx, deltaYLines: dy } = action;
    // A point is sent only with both coordinates. The comparison with undefined lets 0 count as a
    // coordinate.
    const isAtPoint = x !== undefined && y !== undefined;
    return { op: 'scroll', fields: { ...(isAtPoint && { x, y }), dx, dy, modifiers } };
  }
  const { x, y } = action;
  if (action.type === 'drag') {
    const { toX: to_x, toY: to_y } = action;
    return { op: 'drag', fields: { x, y, to_x, to_y, modifiers } };
  }
  // The right button wins over the click count, so a right click with a count of 2 is still one
  // right_click. With another button, a count other than 2, such as 3, becomes a plain click.
  const single = action.clickCount === 2 ? 'double_click' : 'click';
  return { op: action.button === 'right' ? 'right_click' : single, fields: { x, y, modifiers } };
}

/** How long the helper may take to type a text. */
export function typeTimeoutMs(text: string): number {
  // Each character counts by itself, so "\r\n" counts as two keys.
  const keys = text.match(/[\n\r\t]/g)?.length ?? 0;
  // Spreading counts code points, so an emoji made of one surrogate pair counts once. The extra
  // for keys comes on top of the time per character: "ab\n" gets 10000 + 3 * 60 + 300 = 10480 ms.
  return INPUT_TIMEOUT_MS + [...text].length * TYPING_MS_PER_CHARACTER + keys * TYPING_MS_PER_KEY;
}

/** The error for a failed reply, whose code and text the model reads as they stand. */
export function driverErrorOf(reply: HelperReply): ComputerDriverError {
  const { error_code: code, error, blocked_host, bundle_id, reason } = reply;
  // An empty code or text falls back to the generic one. A reason that doesn't fit the pattern is
  // left out, while the error itself still goes out.
  return new ComputerDriverError(
    textOf(code) || 'ACTION_FAILED',
    textOf(error) || 'ACTION_FAILED: unknown helper error',
    {
      blockedHost: someText(blocked_host),
      appId: someText(bundle_id),
      reason: REASON.test(textOf(reason)) ? textOf(reason) : undefined,
    },
  );
}

export function imageOf({ png_b64, width_px, height_px }: HelperReply) {
  return {
    png: Buffer.from(textOf(png_b64), 'base64'),
    widthPx: uint32Of(width_px),
    heightPx: uint32Of(height_px),
  };
}

export function displayOf(geometry: unknown): SurfaceDisplay | undefined {
  if (!isRecord(geometry)) return undefined;
  return {
    displayId: uint32Of(geometry.display_id),
    widthPoints: numberOf(geometry.width_points),
    heightPoints: numberOf(geometry.height_points),
    widthPixels: uint32Of(geometry.width_pixels),
    heightPixels: uint32Of(geometry.height_pixels),
    scaleFactor: numberOf(geometry.scale_factor),
  };
}

/**
 * Checks only that there is a record: a malformed field doesn't discard the window, whereas
 * boundsOf() gives up the whole rectangle.
 */
export function windowOf(window: unknown): SurfaceWindow | undefined {
  if (!isRecord(window)) return undefined;
  return {
    windowId: uint32Of(window.window_id),
    title: textOf(window.title),
    x: numberOf(window.x),
    y: numberOf(window.y),
    widthPoints: numberOf(window.width_points),
    heightPoints: numberOf(window.height_points),
    scaleFactor: numberOf(window.scale_factor),
  };
}

export function focusedOf(focused: unknown): SurfaceFocusedApp | undefined {
  if (!isRecord(focused)) return undefined;
  return {
    appName: textOf(focused.app_name),
    appId: textOf(focused.bundle_id),
    pid: uint32Of(focused.pid),
    windowTitle: textOf(focused.window_title),
  };
}

export function browserPagesOf(pages: unknown): SurfacePageReport[] | undefined {
  if (!Array.isArray(pages)) return undefined;
  // Entries that aren't records are dropped. An empty list stays an empty list, while a reply
  // without a list gives undefined. Verdicts are lowercased, so that their case in the message
  // doesn't matter.
  return pages.filter(isRecord).map((page) => ({
    appId: textOf(page.bundle_id),
    host: textOf(page.host),
    url: textOf(page.url),
    verdict: textOf(page.verdict).toLowerCase(),
    redacted: page.redacted === true,
  }));
}

export function boundsOf(bounds: unknown): SurfaceRect | undefined {
  if (!isRecord(bounds)) return undefined;
  const { x, y, width, height } = bounds;
  // Number.isFinite doesn't convert, so strings, null and missing values fail, and the cast below
  // holds. One bad number discards the whole rectangle.
  if (![x, y, width, height].every(Number.isFinite)) return undefined;
  const rect = { x, y, width, height } as SurfaceRect;
  // A size of 0 is accepted and a negative one isn't. The position may be negative.
  return rect.width >= 0 && rect.height >= 0 ? rect : undefined;
}

export function elementTargetOf(reply: HelperReply): SurfaceElementTarget {
  // Window bounds must have an area, so a window 0 points wide is left out, while an element 0
  // points wide keeps its bounds.
  const windowBounds = boundsOf(reply.window_bounds);
  return {
    appId: textOf(reply.bundle_id),
    bounds: boundsOf(reply.bounds),
    ...(windowBounds && windowBounds.width > 0 && windowBounds.height > 0 && { windowBounds }),
  };
}
