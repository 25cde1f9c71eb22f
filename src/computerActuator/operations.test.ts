import assert from 'node:assert/strict';
import { test } from 'node:test';
import { create } from '@bufbuild/protobuf';
import { action } from '../../test/computer.ts';
import {
  ComputerActionSchema,
  ComputerRequestSchema,
} from '../actuator/proto/gen/computer_payload_pb.js';
import { hintedPlacement } from './actionActivity.ts';
import { agentColorIndex } from './agents.ts';
import { driverCallFor, geometryChanged } from './operations.ts';
import { AX_SNAPSHOT_TRUNCATED_NOTICE, truncateSnapshot } from './wire.ts';

test('every action becomes one call of the surface driver', () => {
  const modifiers = ['cmd'];
  const at = { xPoints: 1, yPoints: 2 };
  for (const [type, fields, expected] of [
    ['DOUBLE_CLICK', at, { type: 'click', x: 1, y: 2, clickCount: 2, modifiers }],
    ['RIGHT_CLICK', at, { type: 'click', x: 1, y: 2, button: 'right', modifiers }],
    ['MOVE', at, { type: 'move', x: 1, y: 2 }],
    [
      'DRAG',
      { ...at, toXPoints: 3, toYPoints: 4 },
      { type: 'drag', x: 1, y: 2, toX: 3, toY: 4, modifiers },
    ],
    [
      'SCROLL',
      { ...at, scrollDy: 100, scrollDx: -3 },
      { type: 'scroll', deltaXLines: -3, deltaYLines: 20, modifiers },
    ],
    [
      'SCROLL',
      { ...at, hasPoint: true },
      { type: 'scroll', deltaXLines: 0, deltaYLines: 0, modifiers, x: 1, y: 2 },
    ],
  ] as const) {
    const wire = create(ComputerActionSchema, { ...action(type, fields), modifiers });
    assert.deepEqual(driverCallFor(wire), { kind: 'mouse', action: expected });
  }
  const snapshot = create(
    ComputerActionSchema,
    action('AX_SNAPSHOT', { app: 'Notes', windowId: 4 }),
  );
  assert.deepEqual(driverCallFor(snapshot), {
    kind: 'axSnapshot',
    appId: 'Notes',
    includeMenubar: false,
    windowId: 4,
  });
});

test('points are only used on the display that they were taken from', () => {
  const live = {
    displayId: 1,
    widthPoints: 1512,
    heightPoints: 982,
    widthPixels: 3024,
    heightPixels: 1964,
    scaleFactor: 2,
  };
  for (const [type, expectedDisplayId, expectedWidthPoints, expected] of [
    ['CLICK', 0, 1512.4, false],
    ['CLICK', 0, 1511.4, true],
    ['CLICK', 2, 1512, true],
    ['CLICK', 0, 0, true],
    ['SCROLL', 0, 0, false],
    ['SCREENSHOT', 0, 0, false],
  ] as const) {
    const expectedHeightPoints = expectedWidthPoints && 982;
    const request = create(ComputerRequestSchema, {
      actions: [action(type)],
      expectedDisplayId,
      expectedWidthPoints,
      expectedHeightPoints,
    });
    assert.equal(geometryChanged(request, live), expected, `${type} ${expectedWidthPoints}`);
  }
});

test('an accessibility tree is cut between its lines', () => {
  const lines = Array.from({ length: 40 }, (_, i) => `s1:e${i} “OK”`).join('\n');
  assert.equal(truncateSnapshot(lines, 1000), lines);
  const cut = truncateSnapshot(lines, 200).split('\n');
  assert.equal(cut.pop(), AX_SNAPSHOT_TRUNCATED_NOTICE);
  assert.deepEqual(cut, lines.split('\n').slice(0, cut.length));
  assert.ok(cut.length > 3);
  assert.equal(truncateSnapshot('x'.repeat(300), 200), AX_SNAPSHOT_TRUNCATED_NOTICE);
});

test("an agent's colour follows from its id", () => {
  assert.deepEqual([agentColorIndex('abc'), agentColorIndex('')], [3, 5]);
});

test('the place that is shown for an element action stays within its window', () => {
  const window = { x: 100, y: 100, width: 400, height: 300 };
  const element = { x: 0, y: 0, width: 1000, height: 10 };
  assert.deepEqual(hintedPlacement({ u: 2, v: -1 }, window, element), {
    point: { x: 500, y: 100 },
    bounds: { x: 100, y: 100, width: 400, height: 10 },
  });
  assert.deepEqual(hintedPlacement({ u: Number.NaN, v: 1 }, window), { point: { x: 300, y: 400 } });
  assert.equal(hintedPlacement({ u: 0, v: 0 }, { ...window, width: 0 }), undefined);
});
