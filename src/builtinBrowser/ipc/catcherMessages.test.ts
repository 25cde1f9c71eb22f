/*
 * Feeds the message checks plain objects, without any window or page. Each kind starts from a
 * valid message, and the bad cases are mostly copies with one member changed, so that a failure
 * points at that member.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  isHoleState,
  isPointerDown,
  isPointerMove,
  isPointerUp,
  parseCatcherDragPayload,
} from './catcherMessages.ts';

/**
 * Coordinates may be fractional or negative, and 15 is the highest value for the modifiers, with
 * all four keys held.
 */
const point = { x: 1.5, y: -2, modifiers: 15 };

test('messages about the pointer with a wrong or missing member are refused', () => {
  // Number 3 and "back" belong together, so changing the name alone to "left" must fail.
  const down = { ...point, pressId: 1, rawButton: 3, button: 'back', clickCount: 1 };
  const up = { ...point, pressId: 1, button: 'left', clickCount: 3, outOfBounds: true };
  // A drag needs an id and a button, a plain move null and "none". The bad cases mix the two.
  const drag = { ...point, isDragging: true, pressId: 2, button: 'middle' };
  const move = { ...point, isDragging: false, pressId: null, button: 'none' };
  const hole = { dipX: 1, dipY: 2, isHole: true };
  const cases: [isValid: (value: unknown) => boolean, good: object[], bad: unknown[]][] = [
    [
      isPointerDown,
      [down],
      [{ ...down, button: 'left' }, { ...down, pressId: 0 }, { ...down, modifiers: 16 }, null],
    ],
    [
      isPointerUp,
      [up],
      [
        { ...up, button: 'back' },
        { ...up, outOfBounds: undefined },
      ],
    ],
    [
      isPointerMove,
      [drag, move],
      [
        { ...drag, pressId: null },
        { ...move, button: 'left' },
      ],
    ],
    [
      isHoleState,
      [hole, { ...hole, reason: 'dragover' }],
      [
        { ...hole, reason: 'other' },
        { ...hole, dipX: Number.NaN },
      ],
    ],
  ];
  for (const [isValid, good, bad] of cases) {
    for (const value of good) assert.ok(isValid(value), JSON.stringify(value));
    for (const value of bad) assert.ok(!isValid(value), JSON.stringify(value));
  }
});

test('a drop that exceeds the limits still ends the drag', () => {
  const over = { ...point, phase: 'over', hasFiles: true, types: ['Files'] };
  const drop = { ...over, phase: 'drop' };
  const item = { mimeType: 'text/plain', data: '' };
  // Twice the limit for one item. It alone is left out, and the rest of the drop goes on.
  const long = { ...item, data: 'x'.repeat(2 * 1024 ** 2) };
  // Files are passed on only with a drop, and unknown members are never copied.
  assert.deepEqual(parseCatcherDragPayload({ ...over, files: [''], other: 1 }), over);
  const cases: [lists: object, expected: object][] = [
    [{}, { ...drop, files: [], items: [] }],
    [
      { files: ['/a'], items: [long, { ...item, other: 1 }, { ...item, mimeType: '' }] },
      { ...drop, files: ['/a'], items: [item] },
    ],
    [{ files: ['/a', '/a\0b'] }, { ...over, phase: 'leave' }],
    [{ files: Array(1000).fill('/a') }, { ...over, phase: 'leave' }],
  ];
  for (const [lists, expected] of cases) {
    assert.deepEqual(parseCatcherDragPayload({ ...drop, ...lists }), expected);
  }
  // One type more than the 64 allowed fails the check of the step itself, so not even a "leave"
  // comes back.
  assert.equal(parseCatcherDragPayload({ ...drop, types: Array(65).fill('a') }), undefined);
});
