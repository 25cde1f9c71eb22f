/** Turns viewers' input events into commands of the DevTools protocol. */
import type { Protocol } from 'devtools-protocol';
import {
  type BrowserViewerInputEvent,
  BrowserViewerInputEvent_Kind as Kind,
  BrowserViewerInputEvent_MouseButton as MouseButton,
} from '../../actuator/proto/gen/browser_viewer_pb.js';
import type { CaptureInputEvent } from './channelMessages.ts';
import {
  MAX_INPUT_BUTTONS,
  MAX_INPUT_COORD,
  MAX_INPUT_KEY_BYTES,
  MAX_INPUT_MODIFIERS,
  MAX_INPUT_TEXT_BYTES,
} from './wireLimits.ts';
import { isNulFree } from './wireText.ts';

const MAX_CLICK_COUNT = 16;
/** From this length on, in UTF-16 units, a text isn't what a single key types. */
const KEY_TEXT_CAP = 4;

/**
 * Shift, the fourth modifier bit, is left out of the mask, since Shift with a key still types
 * text: Shift+A has modifiers 8, and 8 & 7 is 0.
 */
const ALT_CONTROL_META = 0b0111;

/**
 * Mouse and key actions carry finished parameters for the protocol. The other types have none, so
 * the caller must carry them out itself.
 */
export type ViewerInputAction =
  | { type: 'mouse'; params: Protocol.Input.DispatchMouseEventRequest }
  | { type: 'key'; params: Protocol.Input.DispatchKeyEventRequest }
  | { type: 'paste'; text: string }
  | { type: 'history'; direction: 'back' | 'forward' }
  | { type: 'noop' };

const KINDS: Readonly<Record<Kind, CaptureInputEvent['kind'] | undefined>> = {
  [Kind.UNSPECIFIED]: undefined,
  [Kind.POINTER_DOWN]: 'pointerdown',
  [Kind.POINTER_UP]: 'pointerup',
  [Kind.POINTER_MOVE]: 'pointermove',
  [Kind.WHEEL]: 'wheel',
  [Kind.KEY_DOWN]: 'keydown',
  [Kind.KEY_UP]: 'keyup',
  [Kind.PASTE]: 'paste',
};

/**
 * Two known buttons map to undefined, so a lookup can't tell them from an unknown number. That is
 * why the validation asks for the key with Object.hasOwn.
 */
const BUTTONS = {
  [MouseButton.UNSPECIFIED]: undefined,
  [MouseButton.NONE]: undefined,
  [MouseButton.LEFT]: 'left',
  [MouseButton.MIDDLE]: 'middle',
  [MouseButton.RIGHT]: 'right',
  [MouseButton.BACK]: 'back',
  [MouseButton.FORWARD]: 'forward',
} as const;

/** The input event of a request; undefined if one of its fields is out of bounds. */
export function validateProtoInputEvent(
  event: BrowserViewerInputEvent,
): CaptureInputEvent | undefined {
  const { x, y, deltaX, deltaY, buttons, clickCount, modifiers, keyCode, repeat } = event;
  const { key, code, text } = event;
  const kind = KINDS[event.kind];
  // All fields are checked, even those that the event's kind doesn't use. NaN fails too, as no
  // comparison with it holds.
  const isValid =
    kind !== undefined &&
    [x, y, deltaX, deltaY].every((value) => Math.abs(value) <= MAX_INPUT_COORD) &&
    Object.hasOwn(BUTTONS, event.button) &&
    buttons <= MAX_INPUT_BUTTONS &&
    clickCount <= MAX_CLICK_COUNT &&
    modifiers <= MAX_INPUT_MODIFIERS &&
    keyCode < 2 ** 31 &&
    [key, code].every((name) => isNulFree(name, MAX_INPUT_KEY_BYTES)) &&
    isNulFree(text, MAX_INPUT_TEXT_BYTES);
  if (!isValid) return undefined;
  const button = BUTTONS[event.button];
  const held = { modifiers };
  // Copies only the fields that belong to the kind. An empty paste is refused like an invalid
  // event.
  switch (kind) {
    case 'pointerdown':
    case 'pointerup':
      return { kind, x, y, button, buttons, clickCount, ...held };
    case 'pointermove':
      return { kind, x, y, button: button ?? 'none', buttons, clickCount, ...held };
    case 'wheel':
      return { kind, x, y, deltaX, deltaY, ...held };
    case 'keydown':
      return { kind, key, code, keyCode, repeat, text, ...held };
    case 'keyup':
      return { kind, key, code, keyCode, repeat, ...held };
    case 'paste':
      return text ? { kind, text } : undefined;
  }
}

/** The action on the tab that an input event stands for. */
export function toCdpInputAction(event: CaptureInputEvent): ViewerInputAction {
  if (event.kind === 'paste') return { type: 'paste', text: event.text };
  // No modifiers, 0, becomes undefined, so the spreads below leave the field out.
  const modifiers = event.modifiers || undefined;
  if (event.kind === 'keydown' || event.kind === 'keyup') {
    const text = keyText(event);
    // A key that types nothing must go as rawKeyDown. Ctrl+C has modifiers 2, and 2 & 7 isn't 0,
    // so its text is '' and the page gets a shortcut instead of a letter.
    const down = text ? 'keyDown' : 'rawKeyDown';
    const params: Protocol.Input.DispatchKeyEventRequest = {
      type: event.kind === 'keyup' ? 'keyUp' : down,
      ...(event.key && { key: event.key }),
      ...(event.code && { code: event.code }),
      ...(text && { text, unmodifiedText: text }),
      ...(event.keyCode && { windowsVirtualKeyCode: event.keyCode }),
      ...(modifiers && { modifiers }),
      ...(event.repeat && { autoRepeat: true }),
    };
    return { type: 'key', params };
  }
  const { kind, x, y } = event;
  const place = { x, y, ...(modifiers && { modifiers }) };
  if (kind === 'wheel') {
    const { deltaX, deltaY } = event;
    const params = { type: 'mouseWheel', ...place, button: 'none', deltaX, deltaY } as const;
    return { type: 'mouse', params };
  }
  // A press or release without a named button counts as the left one.
  const { button = 'left', buttons = 0, clickCount } = event;
  const pressed = { ...place, ...(buttons && { buttons }) };
  if (kind === 'pointermove') {
    // Takes event.button, not the variable with its default: otherwise each move without a button
    // would look like a drag with the left one.
    const held = heldButton(event.button, buttons);
    const clicks = clickCount ? { clickCount } : {};
    return { type: 'mouse', params: { type: 'mouseMoved', ...pressed, button: held, ...clicks } };
  }
  if (button === 'back' || button === 'forward') {
    // The press alone moves through the history. If the release did too, one click would go two
    // pages.
    return kind === 'pointerdown' ? { type: 'history', direction: button } : { type: 'noop' };
  }
  const type = kind === 'pointerdown' ? 'mousePressed' : 'mouseReleased';
  const params = { type, ...pressed, button, clickCount: clickCount || 1 } as const;
  return { type: 'mouse', params };
}

/** The text that a key types: '' if a modifier makes a shortcut of it. */
function keyText(event: CaptureInputEvent): string {
  if (event.kind !== 'keydown' || (event.modifiers ?? 0) & ALT_CONTROL_META) return '';
  const { key, text } = event;
  // Longer texts fall through to the key's name: text 'abcd' with key 'a' types 'a'.
  if (text && text.length < KEY_TEXT_CAP) return text;
  if (key === 'Enter') return '\r';
  // Counts code points, not UTF-16 units, so an emoji of two units still types itself, while names
  // such as 'Tab' or 'ArrowLeft' type nothing.
  return [...key].length === 1 ? key : '';
}

/** The button that is held during a move. Viewers may send only the bit set, but pages need it for a drag. */
function heldButton(button: string | undefined, buttons: number) {
  // Other values, 'none' among them, leave the choice to the bits. The order decides if several
  // are set: 3 gives 'left' and 6 gives 'right'.
  if (button === 'left' || button === 'middle' || button === 'right') return button;
  if (buttons & 1) return 'left';
  if (buttons & 2) return 'right';
  return buttons & 4 ? 'middle' : 'none';
}
