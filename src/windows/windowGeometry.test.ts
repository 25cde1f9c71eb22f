/*
 * Checks the pure calculations on window bounds with tables of inputs and results. Small builders
 * make the states and displays, so each row names only the numbers that matter. Many expected
 * values are laid over `defaults`, which has no position; a row without `x` and `y` therefore also
 * demands that the result has none, since strict equality rejects extra keys.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  parseWindowState,
  resolveWindowStateForDisplays,
  rillowWindowState,
  titleBarOverlayHeight,
  type WindowState,
} from './windowGeometry.ts';

const restored = { isMaximized: false, isFullScreen: false };
const defaults: WindowState = { width: 1400, height: 900, ...restored };
const state = (x: number, y: number, width = 800, height = 600): WindowState => ({
  x,
  y,
  width,
  height,
  ...restored,
});
const display = (x: number, y: number, width: number, height: number) => {
  const area = { x, y, width, height };
  return { bounds: area, workArea: area };
};
/**
 * The area starts at y 25, so a window held at its top edge gets 25 and not 0.
 */
const primary = display(0, 25, 1920, 1055);
const left = display(-1280, 0, 1280, 1024);

test('invalid values in a saved window state are replaced by defaults', () => {
  // Limits apply before rounding: 499.6 is under 500 and gives the default width, while 400.4
  // passes and becomes 400. A lone `x` is dropped. `Math.round` takes halves upwards, so -2.5
  // becomes -2.
  const cases: [unknown, Partial<WindowState>][] = [
    [undefined, {}],
    [null, {}],
    [[800, 600], {}],
    [{ width: 499.6, height: 400.4 }, { height: 400 }],
    [{ width: '800', height: Number.NaN }, {}],
    [{ x: 10 }, {}],
    [
      { x: 2.5, y: -2.5, isMaximized: 1 },
      { x: 3, y: -2, isMaximized: true },
    ],
  ];
  for (const [raw, expected] of cases) {
    assert.deepEqual(parseWindowState(raw), { ...defaults, ...expected });
  }
});

test('a saved window state is changed to fit the connected displays', () => {
  // At x 1857 the window shows 1920 - 1857 = 63 pixels, too few, so it loses its position; at 1856
  // it shows 64 and stays. At x -500 the left display shows 500 pixels of the width and the
  // primary 300, so the left one is used and y 0 is allowed.
  const cases: [string, WindowState, ReturnType<typeof display>[], Partial<WindowState>][] = [
    ['untouched where it fits', state(100, 100), [primary], state(100, 100)],
    ['its display is gone', state(3000, 100, 2500, 2000), [primary], { width: 1920, height: 1055 }],
    ['63 pixels are not enough', state(1857, 100), [primary], { width: 800, height: 600 }],
    ['64 pixels are', state(1856, 100), [primary], state(1856, 100)],
    ['above the work area', state(100, -400), [primary], state(100, 25)],
    ['the display that shows most of it', state(-500, 0), [primary, left], state(-500, 0)],
    ['lowered to a small display', defaults, [display(0, 0, 1920, 600)], { height: 600 }],
    ['but not below the minimum', defaults, [display(0, 0, 1920, 350)], { height: 900 }],
    ['no displays', state(9000, 9000), [], state(9000, 9000)],
  ];
  for (const [name, stored, displays, expected] of cases) {
    const fitted = resolveWindowStateForDisplays({ ...stored, isMaximized: true }, displays);
    assert.deepEqual(fitted, { ...defaults, ...expected, isMaximized: true }, name);
  }
});

test('a new window opens a little below and right of the last one, inside the work area', () => {
  // An 800 pixel wide window fits up to x 1920 - 800 = 1120. 1100 + 28 is beyond that, so both
  // coordinates start again at the area's corner plus 28: (28, 53). A window as large as the area
  // has no room for the offset and is held at the corner.
  const cases: [string, WindowState, WindowState][] = [
    ['offset', state(100, 100), state(128, 128)],
    ['past the right edge', state(1100, 100), state(28, 53)],
    ['past the bottom edge', state(100, 460), state(28, 53)],
    ['as large as the area', state(0, 25, 1920, 1055), state(0, 25, 1920, 1055)],
    ['on no display', state(5000, 100), state(5028, 128)],
    ['no position', defaults, defaults],
  ];
  for (const [name, base, expected] of cases) {
    // The base is maximised but the expected states are not: a new window doesn't inherit that.
    const rillowed = rillowWindowState({ ...base, isMaximized: true }, [primary]);
    assert.deepEqual(rillowed, expected, name);
  }
});

test('the height of the native window buttons is limited', () => {
  const cases: [unknown, number | undefined][] = [
    [19.6, 20],
    [95.5, 96],
    [200, 96],
    ['40', undefined],
  ];
  for (const [requested, height] of cases) assert.equal(titleBarOverlayHeight(requested), height);
});
