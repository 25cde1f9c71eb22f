/*
 * Drives the tracking, saving and restoring of window state with fake windows, a fixed pair of
 * displays and a mocked clock, while the state file itself is real and lies in a temporary
 * directory. A test changes a fake window, emits the event, moves the clock or flushes, and reads
 * the file back. Trackers live in a map shared by the whole module, so the tests that track
 * windows end by emitting "closed", which removes them; a leftover one could be picked by a later
 * flush.
 */
import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { linkSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { app, type BaseWindow, type Display, type Rectangle, screen } from 'electron';
import type { WindowState } from './windowGeometry.ts';
import {
  flushTrackedWindowState,
  readPersistedWindowState,
  resolveInitialWindowState,
  trackWindowState,
} from './windowState.ts';

const areas: Rectangle[] = [
  { x: 0, y: 0, width: 1920, height: 1080 },
  { x: 1920, y: 0, width: 1600, height: 900 },
];
const displays = areas.map((area, id) => ({ id, bounds: area, workArea: area }) as Display);
const initial: WindowState = {
  x: 100,
  y: 100,
  width: 800,
  height: 600,
  isMaximized: false,
  isFullScreen: false,
};

/**
 * Offers just the window methods that the tracker and the placement code call. One `state` field
 * holds the mode, so a full screen window reports that it is not maximised.
 */
class FakeWindow extends EventEmitter {
  bounds: Rectangle = { x: 100, y: 100, width: 800, height: 600 };
  state: 'restored' | 'minimized' | 'maximized' | 'fullScreen' | 'destroyed' = 'restored';
  getBounds = () => this.bounds;
  isDestroyed = () => this.state === 'destroyed';
  isMinimized = () => this.state === 'minimized';
  isMaximized = () => this.state === 'maximized';
  isFullScreen = () => this.state === 'fullScreen';

  track(state = initial): this {
    trackWindowState(this as unknown as BaseWindow, state);
    return this;
  }

  /**
   * The fields change before the event goes out, because the tracker takes nothing from the event
   * and reads the window itself when it saves.
   */
  change(event: string, change: Partial<FakeWindow>): void {
    Object.assign(this, change);
    this.emit(event);
  }
}

function prepare(t: TestContext) {
  const dir = mkdtempSync(join(tmpdir(), 'window-state-'));
  t.after(() => rmSync(dir, { recursive: true }));
  // This directory doesn't exist yet, so the first save must also manage to create it.
  t.mock.method(app, 'getPath', () => join(dir, 'new'));
  t.mock.method(screen, 'getAllDisplays', () => displays);
  t.mock.method(screen, 'getPrimaryDisplay', () => displays[0]);
  // Decides by the left edge alone, which is enough here as the second display starts at x 1920.
  t.mock.method(screen, 'getDisplayMatching', ({ x }: Rectangle) => displays[x < 1920 ? 0 : 1]);
  t.mock.timers.enable({ apis: ['setTimeout'] });
  return { file: join(dir, 'new', 'window_state.json') };
}

test("a window's state is saved once, after the user has stopped dragging", (t) => {
  const { file } = prepare(t);
  const window = new FakeWindow().track();
  window.change('move', { bounds: { x: 200, y: 100, width: 800, height: 600 } });
  t.mock.timers.tick(200);
  window.change('resize', { bounds: { x: 300, y: 100, width: 900.4, height: 600 } });
  t.mock.timers.tick(200);
  // 400 ms have passed since the move but only 200 since the resize, which restarted the 250 ms
  // pause. The next 50 ms complete it.
  assert.throws(() => readFileSync(file));
  t.mock.timers.tick(50);
  const text = readFileSync(file, 'utf8');
  assert.deepEqual(JSON.parse(text), { ...initial, x: 300, width: 900 });
  assert.match(text, /^{\n {2}"x": 300,\n {2}"y"/);

  // A minimised window can report bounds far off the displays. The timer still fires, but the save
  // is skipped and the file keeps its text.
  window.change('move', {
    state: 'minimized',
    bounds: { x: -32000, y: 0, width: 160, height: 28 },
  });
  t.mock.timers.tick(250);
  assert.equal(readFileSync(file, 'utf8'), text);
  window.emit('closed');
  assert.equal(window.eventNames().length, 0);
});

test('a maximised window keeps its normal size, and moves to the display that it fills', (t) => {
  const { file } = prepare(t);
  const window = new FakeWindow().track();
  // The maximised bounds fill the display that already holds the normal ones, so the saved x, y
  // and size stay as they were.
  window.change('maximize', { state: 'maximized', bounds: areas[0]! });
  window.emit('close');
  assert.deepEqual(readPersistedWindowState(), { ...initial, isMaximized: true });
  const first = readFileSync(file, 'utf8');
  // The second hard link keeps the first file's content if a save puts a new file in its place.
  // Writing into the existing file would change the link's text too.
  linkSync(file, `${file}.link`);

  window.change('move', { bounds: areas[1]! });
  // Full screen leaves the remembered `isMaximized` alone, so both flags are saved as true. The
  // normal size is centred on the second display: x = 1920 + (1600 - 800) / 2 = 2320 and y = (900
  // - 600) / 2 = 150.
  window.change('enter-full-screen', { state: 'fullScreen' });
  t.mock.timers.tick(250);
  const centred = { ...initial, x: 2320, y: 150, isMaximized: true, isFullScreen: true };
  assert.deepEqual(readPersistedWindowState(), centred);
  assert.equal(readFileSync(`${file}.link`, 'utf8'), first, 'the file was replaced');
  window.emit('closed');
});

test('a quit saves the state of the preferred window, else of the last one', (t) => {
  prepare(t);
  const windows = [1, 2, 3].map((n) => new FakeWindow().track({ ...initial, x: n }));
  windows.forEach((window, n) => {
    window.change('move', { bounds: { ...window.bounds, x: 1000 + n } });
  });
  flushTrackedWindowState(windows[0] as unknown as BaseWindow);
  // All three windows had a save pending. If the flush cancelled only the chosen one's timer, the
  // others would now overwrite x 1000.
  t.mock.timers.tick(250);
  assert.equal(readPersistedWindowState().x, 1000);

  // Without a "closed" event the destroyed window still has its tracker, so the flush must pass
  // over it and take the second window, at x 1001.
  windows[2]!.state = 'destroyed';
  flushTrackedWindowState();
  assert.equal(readPersistedWindowState().x, 1001);
  for (const window of windows) window.emit('closed');
});

test('a new window opens where the last one was, or near the given one', (t) => {
  const { file } = prepare(t);
  const window = new FakeWindow().track();
  window.emit('close');
  assert.deepEqual(resolveInitialWindowState(), initial);

  const rillowFromWindow = new FakeWindow() as unknown as BaseWindow & FakeWindow;
  rillowFromWindow.bounds = { x: 500, y: 300, width: 640, height: 480 };
  const beside = { ...initial, x: 528, y: 328, width: 640, height: 480 };
  assert.deepEqual(resolveInitialWindowState({ rillowFromWindow }), beside);
  // Maximised bounds are no use for placing a window, so the offset now starts from the saved
  // position: 100 + 28 = 128.
  rillowFromWindow.state = 'maximized';
  const besideStored = { ...initial, x: 128, y: 128 };
  assert.deepEqual(resolveInitialWindowState({ rillowFromWindow }), besideStored);

  // Blank text is not valid JSON, so reading falls back to the default size without a position.
  writeFileSync(file, ' \n');
  const state = resolveInitialWindowState();
  assert.deepEqual([state.x, state.width, state.height], [undefined, 1400, 900]);
  window.emit('closed');
});
