/** Checks of the messages about the pointer in three-layer windows. One with a wrong member is dropped. */
import { isRecord } from '../../util/isRecord.ts';
import { MAX_DRAG_ITEM_LENGTH } from '../dragLimits.ts';
import type { CatcherDrag } from '../stack/catcherDrags.ts';
import type {
  CatcherPointerDown,
  CatcherPointerMove,
  CatcherPointerUp,
  CatcherWheel,
} from '../stack/catcherPresses.ts';
import type { PinchGesture } from '../stack/pinch.ts';
import type { HubCursorHoleState } from '../stack/windowCatcher.ts';

/**
 * Limits for one message: the lengths count characters, the others members of a list.
 */
const MAX_DRAG_TYPES = 64;
const MAX_MIME_TYPE_LENGTH = 256;
const MAX_DROPPED_FILES = 256;
const MAX_PATH_LENGTH = 4096;
const MAX_DROPPED_ITEMS = 64;

type Test = (value: unknown) => boolean;

const isBoolean: Test = (value) => typeof value === 'boolean';
/**
 * `Number.isFinite` converts nothing, so the text "5" fails, as do NaN and the infinities.
 */
const isNumber: Test = (value) => Number.isFinite(value);
const isPositive: Test = (value) => isNumber(value) && Number(value) > 0;
/**
 * Both bounds are included.
 */
const isWhole =
  (from: number, to = Number.MAX_SAFE_INTEGER): Test =>
  (value) =>
    Number.isInteger(value) && Number(value) >= from && Number(value) <= to;
/**
 * With undefined among the values, the member may be missing.
 */
const isOneOf =
  (...values: unknown[]): Test =>
  (value) =>
    values.includes(value);
const isText =
  (from: number, to: number): Test =>
  (value) =>
    typeof value === 'string' && value.length >= from && value.length <= to;
const isList =
  (max: number, isItem: Test): Test =>
  (value) =>
    Array.isArray(value) && value.length <= max && value.every(isItem);

/**
 * Makes a type guard out of one test for each member. The `Record` type has the compiler demand a
 * test for every member of the message. Members without a test aren't looked at, so a message with
 * extra ones still passes.
 */
const has =
  <Message>(members: Record<keyof Message, Test>) =>
  (value: unknown): value is Message =>
    isRecord(value) &&
    Object.entries<Test>(members).every(([name, isValid]) => isValid(value[name]));

/**
 * The catcher's page raises its counter before use, so its first press has the id 1 and 0 is never
 * valid.
 */
const isId = isWhole(1);
const isClickCount = isWhole(1, 3);
/**
 * Back and forward are missing because the catcher's page sends neither drags nor releases for
 * them.
 */
const isDragButton = isOneOf('left', 'middle', 'right');
/** Mouse buttons in the order of `MouseEvent.button`. */
const DOWN_BUTTONS = ['left', 'middle', 'right', 'back', 'forward'];
const point = { x: isNumber, y: isNumber };
/**
 * The modifiers are four bits, 1 + 2 + 4 + 8 = 15 at most.
 */
const pointer = { ...point, modifiers: isWhole(0, 15) };

const hasDownShape = has<CatcherPointerDown>({
  ...pointer,
  pressId: isId,
  rawButton: isWhole(0, 4),
  button: isOneOf(...DOWN_BUTTONS),
  clickCount: isClickCount,
});
/**
 * The number and the name of the button must also agree: 3 passes only with "back".
 */
export const isPointerDown = (value: unknown): value is CatcherPointerDown =>
  hasDownShape(value) && DOWN_BUTTONS[value.rawButton] === value.button;

/**
 * Moves are checked as two separate shapes. A single check with looser members would accept a mix,
 * such as a drag whose press id is null.
 */
const isDragMove = has<CatcherPointerMove>({
  ...pointer,
  isDragging: isOneOf(true),
  pressId: isId,
  button: isDragButton,
});
const isPlainMove = has<CatcherPointerMove>({
  ...pointer,
  isDragging: isOneOf(false),
  pressId: isOneOf(null),
  button: isOneOf('none'),
});
export const isPointerMove = (value: unknown): value is CatcherPointerMove =>
  isDragMove(value) || isPlainMove(value);

export const isPointerUp = has<CatcherPointerUp>({
  ...pointer,
  pressId: isId,
  button: isDragButton,
  clickCount: isClickCount,
  outOfBounds: isBoolean,
});

export const isWheel = has<CatcherWheel>({ ...pointer, deltaX: isNumber, deltaY: isNumber });
export const isPinch = has<PinchGesture>({ ...point, scaleFactor: isPositive });

/**
 * `Required` makes the optional `reason` need a test as well, and that test accepts undefined.
 */
export const isHoleState = has<Required<HubCursorHoleState>>({
  dipX: isNumber,
  dipY: isNumber,
  isHole: isBoolean,
  reason: isOneOf(undefined, 'pointermove', 'stationary-overlay', 'dragover'),
});
export const isHoleClick = has<{ dipX: number; dipY: number; clickCount: number }>({
  dipX: isNumber,
  dipY: isNumber,
  clickCount: isClickCount,
});
export const isProbeResponse = has<{ requestId: number; isHole: boolean }>({
  requestId: isId,
  isHole: isBoolean,
});

/**
 * Files and items are left out here on purpose of the type, so that a drop whose lists are bad is
 * still recognised as a step and can end the drag.
 */
const isDrag = has<Omit<CatcherDrag, 'files' | 'items'>>({
  ...pointer,
  phase: isOneOf('enter', 'over', 'leave', 'drop'),
  hasFiles: isBoolean,
  types: isList(MAX_DRAG_TYPES, isText(1, MAX_MIME_TYPE_LENGTH)),
});
/**
 * No path can contain a NUL character.
 */
const isFile: Test = (value) => isText(1, MAX_PATH_LENGTH)(value) && !String(value).includes('\0');
const isItem = has<NonNullable<CatcherDrag['items']>[number]>({
  mimeType: isText(1, MAX_MIME_TYPE_LENGTH),
  data: isText(0, MAX_DRAG_ITEM_LENGTH),
});

/**
 * Reads a step of a drag from outside. A drop with too many files or items becomes a "leave": without any
 * end the tab's page would stay in the drag.
 */
export function parseCatcherDragPayload(value: unknown): CatcherDrag | undefined {
  if (!isDrag(value)) return undefined;
  const { phase, x, y, modifiers, hasFiles, types } = value;
  // Copied member by member, so that nothing unknown in the message travels on.
  const drag: CatcherDrag = { phase, x, y, modifiers, hasFiles, types };
  if (phase !== 'drop') return drag;
  // A missing list counts as empty. Null isn't replaced by the default, fails the check below and
  // turns the drop into a "leave".
  const { files = [], items = [] }: Partial<CatcherDrag> = value;
  // All or none: the user wouldn't notice that some files are missing.
  const areWhole =
    isList(MAX_DROPPED_FILES, isFile)(files) && isList(MAX_DROPPED_ITEMS, isRecord)(items);
  if (!areWhole) return { ...drag, phase: 'leave' };
  // Unlike files, items are judged one by one: a text that is too long or has no type is left out,
  // and the drop goes on with the others.
  const fitting = items.filter(isItem).map(({ mimeType, data }) => ({ mimeType, data }));
  return { ...drag, files, items: fitting };
}
