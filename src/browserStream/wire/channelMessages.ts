/**
 * Messages of the data channel between a remote viewer and the capture page, which streams a tab to it.
 * Each is a JSON text. The capture page and the main process both check a viewer's messages by these rules.
 */
import { isRecord } from '../../util/isRecord.ts';
import { parseJson } from '../../util/parseJson.ts';
import { utf8Length } from '../../util/utf8.ts';
import type { TabMeta } from '../capture/captureMessages.ts';
import {
  MAX_INPUT_BUTTONS,
  MAX_INPUT_COORD,
  MAX_INPUT_KEY_BYTES,
  MAX_INPUT_MODIFIERS,
  MAX_INPUT_TEXT_BYTES,
  MAX_URL_BYTES,
} from './wireLimits.ts';
import { isNulFree, isToken } from './wireText.ts';

export const BROWSER_STREAM_DATA_CHANNEL_LABEL = 'vmr-browser';
const BROWSER_STREAM_PROTOCOL_VERSION = 1;
export const MAX_DC_MESSAGE_BYTES = 131_072;

const MAX_TOKEN_BYTES = 256;

const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const;
type Button = (typeof BUTTONS)[number];

interface Point {
  x: number;
  y: number;
}
interface Pointer<B> extends Point {
  button?: B;
  /** Bit set of the buttons that are down: left 1, right 2, middle 4. */
  buttons?: number;
  clickCount?: number;
  modifiers?: number;
}
interface Key {
  key: string;
  code?: string;
  keyCode?: number;
  repeat?: boolean;
  modifiers?: number;
}

/**
 * An input event of a viewer. Modifiers are those of the DevTools protocol: Alt 1, Control 2, Meta 4, Shift
 * 8.
 */
export type CaptureInputEvent =
  | ({ kind: 'pointerdown' | 'pointerup' } & Pointer<Button>)
  | ({ kind: 'pointermove' } & Pointer<Button | 'none'>)
  | ({ kind: 'wheel'; deltaX: number; deltaY: number; modifiers?: number } & Point)
  | ({ kind: 'keydown'; text?: string } & Key)
  | ({ kind: 'keyup' } & Key)
  | { kind: 'paste'; text: string };

export type CaptureViewerMessage =
  | { type: 'stop'; controlToken?: undefined }
  | ({ controlToken?: string } & (
      | { type: 'back' | 'forward' | 'reload' }
      | { type: 'navigate'; url: string }
      | { type: 'input_event'; event: CaptureInputEvent }
    ));

type CaptureHostMessage =
  | ({ type: 'tab_meta' } & TabMeta)
  | { type: 'css_cursor'; tabId: string; cursor: string }
  | { type: 'agent_cursor'; tabId: string; cursor: unknown };

/** The message as text; undefined if it is too long to send. */
export function encodeCaptureHostMessage(message: CaptureHostMessage): string | undefined {
  const text = JSON.stringify({ v: BROWSER_STREAM_PROTOCOL_VERSION, ...message });
  return utf8Length(text) <= MAX_DC_MESSAGE_BYTES ? text : undefined;
}

/** Reads a viewer's message; undefined if it isn't valid. */
export function parseCaptureViewerMessage(text: unknown): CaptureViewerMessage | undefined {
  return isNulFree(text, MAX_DC_MESSAGE_BYTES)
    ? readCaptureViewerMessage(parseJson(text))
    : undefined;
}

/** A checked copy of a viewer's message, without unknown fields; undefined if it isn't valid. */
export function readCaptureViewerMessage(message: unknown): CaptureViewerMessage | undefined {
  if (!isRecord(message) || !isNameIn(MESSAGES, message.type)) return undefined;
  const { type } = message;
  if (Object.hasOwn(message, 'v') && message.v !== BROWSER_STREAM_PROTOCOL_VERSION) {
    return undefined;
  }
  if (type === 'stop') return { type };
  const values = read(message, MESSAGES[type], { controlToken });
  if (type !== 'input_event') return values && ({ type, ...values } as CaptureViewerMessage);
  const event = parseViewerInputEvent(message.event);
  return event && values && { type, event, ...values };
}

/** Tests the value of a field. */
type Check = (value: unknown) => boolean;
type Fields = Readonly<Record<string, Check>>;

const oneOf =
  (values: readonly unknown[]): Check =>
  (value) =>
    values.includes(value);
const textUpTo =
  (maxBytes: number, minLength = 0): Check =>
  (value) =>
    isNulFree(value, maxBytes) && value.length >= minLength;
const wholeUpTo =
  (max: number): Check =>
  (value) =>
    Number.isInteger(value) && Number(value) >= 0 && Number(value) <= max;
const coordinate: Check = (value) =>
  Number.isFinite(value) && Math.abs(Number(value)) <= MAX_INPUT_COORD;

const point: Fields = { x: coordinate, y: coordinate };
const modifiers = wholeUpTo(MAX_INPUT_MODIFIERS);
const press: Fields = {
  button: oneOf(BUTTONS),
  buttons: wholeUpTo(MAX_INPUT_BUTTONS),
  clickCount: wholeUpTo(10),
  modifiers,
};
const key: Fields = { key: textUpTo(MAX_INPUT_KEY_BYTES, 1) };
const keyDetails: Fields = {
  code: textUpTo(MAX_INPUT_KEY_BYTES),
  keyCode: wholeUpTo(255),
  modifiers,
  repeat: oneOf([true, false]),
};

interface EventFields {
  required: Fields;
  optional?: Fields;
}

const EVENTS: Readonly<Record<CaptureInputEvent['kind'], EventFields>> = {
  pointerdown: { required: point, optional: press },
  pointerup: { required: point, optional: press },
  pointermove: { required: point, optional: { ...press, button: oneOf([...BUTTONS, 'none']) } },
  wheel: {
    required: { ...point, deltaX: coordinate, deltaY: coordinate },
    optional: { modifiers },
  },
  keydown: { required: key, optional: { ...keyDetails, text: textUpTo(MAX_INPUT_KEY_BYTES) } },
  keyup: { required: key, optional: keyDetails },
  paste: { required: { text: textUpTo(MAX_INPUT_TEXT_BYTES, 1) } },
};

const controlToken: Check = (value) => isToken(value, MAX_TOKEN_BYTES);

/**
 * Required fields of each type of message. The event of an `input_event` is read by
 * `parseViewerInputEvent`.
 */
const MESSAGES: Readonly<Record<CaptureViewerMessage['type'], Fields>> = {
  stop: {},
  back: {},
  forward: {},
  reload: {},
  navigate: { url: (value) => isToken(value, MAX_URL_BYTES) },
  input_event: {},
};

const isNameIn = <Name extends string>(
  table: Readonly<Record<Name, unknown>>,
  name: unknown,
): name is Name => typeof name === 'string' && Object.hasOwn(table, name);

function parseViewerInputEvent(event: unknown): CaptureInputEvent | undefined {
  if (!isRecord(event) || !isNameIn(EVENTS, event.kind)) return undefined;
  const { kind, text } = event;
  if (kind === 'keyup' && text !== undefined && text !== '') return undefined;
  const { required, optional } = EVENTS[kind];
  const values = read(event, required, optional);
  return values && ({ kind, ...values } as CaptureInputEvent);
}

/** A copy of the fields; undefined if one is missing or invalid. */
function read(from: Record<string, unknown>, required: Fields, optional: Fields = {}) {
  const values: Record<string, unknown> = {};
  for (const [name, isAllowed] of Object.entries({ ...required, ...optional })) {
    if (!Object.hasOwn(from, name) && !Object.hasOwn(required, name)) continue;
    if (!isAllowed(from[name])) return undefined;
    values[name] = from[name];
  }
  return values;
}
