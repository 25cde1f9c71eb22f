/*
 * Checks the reading of keys and the mapping of cursors with tables of input and expected result.
 * No window is opened, and the platform is passed to `readHubChord` as an argument, so the macOS,
 * Windows and Linux cases run on any machine.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Input } from 'electron';
import { mapGuestCursorToCss } from './guestCursor.ts';
import { readHubChord } from './guestKeys.ts';

test('keys with modifiers are shortcuts of the Hub or belong to the page, depending on the platform', () => {
  // `plain` and `none` fill in the fields that a case leaves out. The case is spread last and so
  // wins.
  const plain = { type: 'keyDown', code: '', isAutoRepeat: false, isComposing: false, location: 0 };
  const none = { shift: false, control: false, alt: false, meta: false, modifiers: [] };
  // The boolean tells whether the Hub takes the key. With Shift only N and T count, so
  // Ctrl+Shift+L stays with the page. For `б` the code `Comma` is read as `,`, which is in the
  // list, while `ф` becomes `a`, which is not.
  const cases: [NodeJS.Platform, Partial<Input>, boolean][] = [
    ['linux', { key: 'l', control: true }, true],
    ['linux', { key: 'L', control: true, shift: true }, false],
    ['linux', { key: 'N', control: true, shift: true }, true],
    ['linux', { key: 'l', control: true, alt: true }, false],
    ['win32', { key: 'l', control: true, modifiers: ['altgr' as never] }, false],
    ['linux', { key: 'l', meta: true }, false],
    ['darwin', { key: 'l', meta: true }, true],
    ['darwin', { key: 'k', control: true }, false],
    ['darwin', { key: 'Tab', control: true, shift: true }, true],
    ['linux', { key: 'Tab', control: true }, true],
    ['linux', { key: 'Tab', control: true, meta: true }, false],
    ['linux', { key: 'й', code: 'KeyQ', control: true }, true],
    ['linux', { key: 'Т', code: 'KeyN', control: true, shift: true }, true],
    ['linux', { key: 'б', code: 'Comma', control: true }, true],
    ['linux', { key: "'", code: 'KeyW', control: true }, true],
    ['linux', { key: 'ф', code: 'KeyA', control: true }, false],
  ];
  for (const [platform, keys, isForHub] of cases) {
    const chord = readHubChord({ ...plain, ...none, key: '', ...keys } as Input, platform);
    const label = `${platform} ${JSON.stringify(keys)}`;
    assert.equal(chord.isTabCycling || chord.isHubShortcut, isForHub, label);
  }
});

test('the Hub page gets a shortcut by its Latin letter', () => {
  // `й` is replaced by the letter of its code, but `L` keeps its case, since it differs from the
  // key that was read only by being a capital.
  const keys = { й: 'KeyQ', б: 'Comma', L: 'KeyL' };
  const heard = Object.entries(keys).map(
    ([key, code]) => readHubChord({ key, code, control: true } as Input, 'linux').key,
  );
  assert.deepEqual(heard, ['q', ',', 'L']);
});

test("the engine's cursors are mapped to CSS cursors", () => {
  // The engine calls the plain arrow `pointer`, which in CSS means the hand. Spaces and capitals
  // around a name don't matter.
  const cases = { hand: 'pointer', pointer: 'default', ' IBEAM ': 'text', nodrop: 'no-drop' };
  // `toString` must not find the member that every object inherits. Unknown and empty names give
  // the default cursor.
  const others = { 'zoom-in': 'zoom-in', toString: 'default', custom: 'default', '': 'default' };
  for (const [name, cursor] of Object.entries({ ...cases, ...others })) {
    assert.equal(mapGuestCursorToCss(name), cursor, name);
  }
  assert.equal(mapGuestCursorToCss(null), 'default');
});
