/*
 * Runs a viewer's input through two readers and compares what comes out. Protobuf events pass
 * through validation and then conversion to an action, while data channel messages are sent as
 * JSON text to the parser. Each test loops over a table: valid input must give exactly the
 * expected object, and invalid input must give undefined, not an exception. The tests share no
 * state, so they can run in any order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { create, type MessageInitShape } from '@bufbuild/protobuf';
import {
  BrowserViewerInputEventSchema,
  BrowserViewerInputEvent_MouseButton as Button,
  BrowserViewerInputEvent_Kind as Kind,
} from '../../actuator/proto/gen/browser_viewer_pb.js';
import { type CaptureInputEvent, parseCaptureViewerMessage } from './channelMessages.ts';
import { toCdpInputAction, validateProtoInputEvent } from './inputEvents.ts';

type Fields = Omit<MessageInitShape<typeof BrowserViewerInputEventSchema>, '$typeName'>;

/**
 * Undefined from the validator is passed on unconverted, so undefined here means that the event
 * was refused.
 */
const actionOf = (fields: Fields) => {
  const event = validateProtoInputEvent(create(BrowserViewerInputEventSchema, fields));
  return event && toCdpInputAction(event);
};

test("a viewer's input events become commands of the DevTools protocol", () => {
  // Spread into both the event and the expected params, so a changed position fails the case.
  const at = { x: 5, y: 6 };
  const mouse = (params: object) => ({ type: 'mouse', params: { ...at, ...params } });
  const key = (params: object) => ({ type: 'key', params });
  const letter = { text: 'A', unmodifiedText: 'A' };
  // Buttons 6 is right 2 plus middle 4, and a move then names the right one. Back acts on the
  // press alone, so a click goes back once. Shift (8) keeps the text of a key, while Control (2)
  // drops it even when the viewer sent some.
  const cases: [Fields, object][] = [
    [
      { kind: Kind.POINTER_DOWN, ...at },
      mouse({ type: 'mousePressed', button: 'left', clickCount: 1 }),
    ],
    [
      {
        kind: Kind.POINTER_UP,
        ...at,
        button: Button.RIGHT,
        buttons: 1,
        clickCount: 2,
        modifiers: 8,
      },
      mouse({ type: 'mouseReleased', button: 'right', buttons: 1, clickCount: 2, modifiers: 8 }),
    ],
    [
      { kind: Kind.POINTER_DOWN, ...at, button: Button.BACK },
      { type: 'history', direction: 'back' },
    ],
    [{ kind: Kind.POINTER_UP, ...at, button: Button.BACK }, { type: 'noop' }],
    [{ kind: Kind.POINTER_MOVE, ...at }, mouse({ type: 'mouseMoved', button: 'none' })],
    [
      { kind: Kind.POINTER_MOVE, ...at, buttons: 6 },
      mouse({ type: 'mouseMoved', button: 'right', buttons: 6 }),
    ],
    [
      { kind: Kind.WHEEL, ...at, deltaY: -3, buttons: 1 },
      mouse({ type: 'mouseWheel', button: 'none', deltaX: 0, deltaY: -3 }),
    ],
    [
      { kind: Kind.KEY_DOWN, key: 'A', modifiers: 8 },
      key({ type: 'keyDown', key: 'A', ...letter, modifiers: 8 }),
    ],
    [
      { kind: Kind.KEY_DOWN, key: 'A', text: 'A', modifiers: 2 },
      key({ type: 'rawKeyDown', key: 'A', modifiers: 2 }),
    ],
    [
      { kind: Kind.KEY_DOWN, key: 'Enter', code: 'Enter', keyCode: 13, repeat: true },
      key({
        type: 'keyDown',
        key: 'Enter',
        code: 'Enter',
        text: '\r',
        unmodifiedText: '\r',
        windowsVirtualKeyCode: 13,
        autoRepeat: true,
      }),
    ],
    [{ kind: Kind.KEY_DOWN, key: 'F1', text: 'long' }, key({ type: 'rawKeyDown', key: 'F1' })],
    [{ kind: Kind.KEY_UP, key: 'a', text: 'a' }, key({ type: 'keyUp', key: 'a' })],
    [
      { kind: Kind.PASTE, text: 'a\nb' },
      { type: 'paste', text: 'a\nb' },
    ],
  ];
  // The strict comparison also fails on an extra property whose value is undefined, so fields that
  // don't apply must be left out.
  for (const [fields, expected] of cases) assert.deepEqual(actionOf(fields), expected);
});

test('an input event with one field out of bounds is refused', () => {
  const kind = Kind.POINTER_DOWN;
  const bad: Fields[] = [
    {},
    { kind: 8 as Kind },
    { kind, x: 100_001 },
    { kind, deltaY: Number.NaN },
    { kind, y: -1 / 0 },
    { kind, button: 7 as Button },
    { kind, buttons: 32 },
    { kind, clickCount: 17 },
    { kind, modifiers: 16 },
    { kind, keyCode: 2 ** 31 },
    { kind, key: 'a'.repeat(65) },
    { kind, code: '\0' },
    { kind: Kind.PASTE },
    { kind: Kind.PASTE, text: 'a'.repeat(65_537) },
  ];
  // NaN and -Infinity both print as null in this message; the field's name tells them apart.
  for (const fields of bad) assert.equal(actionOf(fields), undefined, JSON.stringify(fields));
});

test('a message of the data channel with an invalid field is refused', () => {
  const controlToken = 'token';
  // Valid as it stands, so that each variant below breaks one rule. With the kind pointerdown, for
  // example, only the button 'none' is wrong.
  const event = {
    kind: 'pointermove',
    x: 1,
    y: 2,
    button: 'none',
    buttons: 0,
  } satisfies CaptureInputEvent;
  // A stop is returned before its token is read, so the 7 does no harm. Empty text on a keyup is
  // accepted but not copied.
  const good: [sent: object, read: object][] = [
    [{ v: 1, type: 'stop', controlToken: 7 }, { type: 'stop' }],
    [
      { type: 'back', controlToken, more: 1 },
      { type: 'back', controlToken },
    ],
    [
      { type: 'navigate', url: 'http://a.test' },
      { type: 'navigate', url: 'http://a.test' },
    ],
    [
      { type: 'input_event', event: { ...event, more: 1 } },
      { type: 'input_event', event },
    ],
    [
      { type: 'input_event', event: { kind: 'keyup', key: 'a', text: '' } },
      { type: 'input_event', event: { kind: 'keyup', key: 'a' } },
    ],
  ];
  for (const [sent, read] of good) {
    assert.deepEqual(parseCaptureViewerMessage(JSON.stringify(sent)), read);
  }
  const input = (event: object) => ({ type: 'input_event', event });
  // 'constructor' is inherited by every plain object, so the lookup of names must count own
  // properties only. A field that is present but null is checked and refused, unlike an absent
  // optional one. The 17 emoji have a length of 34 but take 68 bytes in UTF-8, and the limit is in
  // bytes.
  const bad = [
    null,
    [],
    {},
    { type: 'constructor' },
    { v: 2, type: 'stop' },
    { v: '1', type: 'stop' },
    { type: 'back', controlToken: 'a b' },
    { type: 'back', controlToken: null },
    { type: 'navigate' },
    { type: 'navigate', url: 'a b' },
    { type: 'input_event' },
    input({ kind: 'constructor' }),
    input({ kind: 'pointerdown', x: 1 }),
    input({ ...event, kind: 'pointerdown' }),
    input({ ...event, x: 100_001 }),
    input({ ...event, clickCount: 11 }),
    input({ ...event, modifiers: null }),
    input({ kind: 'keydown', key: '' }),
    input({ kind: 'keydown', key: '😀'.repeat(17) }),
    input({ kind: 'keyup', key: 'a', text: 'a' }),
    input({ kind: 'paste', text: '' }),
  ];
  for (const sent of bad) {
    assert.equal(parseCaptureViewerMessage(JSON.stringify(sent)), undefined, JSON.stringify(sent));
  }
  // Without its length this would be a valid stop, as unknown fields are dropped. The letters
  // alone fill the limit of 131,072 bytes, and the JSON around them exceeds it.
  const long = JSON.stringify({ type: 'stop', more: 'a'.repeat(131_072) });
  for (const sent of ['', '{', 7, long]) assert.equal(parseCaptureViewerMessage(sent), undefined);
});
