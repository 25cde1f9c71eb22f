import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  isHoleState,
  isPointerDown,
  isPointerMove,
  isPointerUp,
  parseCatcherDragPayload,
} from './catcherMessages.ts';

const point = { x: 1.5, y: -2, modifiers: 15 };

test('reports of the pointer are taken only in their full form', () => {
  const down = { ...point, pressId: 1, rawButton: 3, button: 'back', clickCount: 1 };
  const up = { ...point, pressId: 1, button: 'left', clickCount: 3, outOfBounds: true };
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

test('files count only in a drop, and a bad list spoils it', () => {
  const over = { ...point, phase: 'over', hasFiles: true, types: ['Files'] };
  const drop = { ...over, phase: 'drop' };
  const items = [{ mimeType: 'text/plain', data: '' }];
  assert.deepEqual(parseCatcherDragPayload({ ...over, files: [''], other: 1 }), over);
  assert.deepEqual(
    parseCatcherDragPayload({ ...drop, files: ['/a'], items: [{ ...items[0], other: 1 }] }),
    { ...drop, files: ['/a'], items },
  );
  const bad = [{ files: ['/a\0b'] }, { files: [''] }, { items: [{ mimeType: '', data: '' }] }];
  for (const lists of [...bad, { types: Array(65).fill('a') }]) {
    assert.equal(parseCatcherDragPayload({ ...drop, ...lists }), undefined);
  }
});
