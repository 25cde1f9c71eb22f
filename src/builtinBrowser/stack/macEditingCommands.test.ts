/*
 * Checks the lookup of editing commands with a table of key events, each with the commands it
 * should give, or undefined for none.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Protocol } from 'devtools-protocol';
import { INPUT_MODIFIERS } from './inputModifiers.ts';
import { resolveMacEditingCommands } from './macEditingCommands.ts';

const { Alt, Control, Meta, Shift } = INPUT_MODIFIERS;

test('keys with modifiers get the editing commands that macOS would give them', () => {
  // An empty `commands` list still counts as given, so nothing is added to it. Control with Meta
  // finds nothing for `KeyA`, though each alone has an entry.
  const cases = [
    [{ key: 'a', modifiers: Meta }, ['selectAll']],
    [{ key: 'a', modifiers: Shift }, undefined],
    [{ code: ' KeyV ', modifiers: Shift | Meta | Alt }, ['pasteAndMatchStyle']],
    [{ code: 'KeyA', modifiers: Control | Meta }, undefined],
    [{ key: 'ArrowLeft', modifiers: Alt }, ['moveWordLeft']],
    [{ key: 'a', modifiers: Meta, commands: [] }, undefined],
    [{ key: 'a', modifiers: Meta, type: 'keyUp' }, undefined],
    [{ code: 'constructor', modifiers: Meta }, undefined],
  ] as const;
  for (const [params, commands] of cases) {
    // The case is spread last, so that its own `type` can replace `keyDown`.
    const event = { type: 'keyDown', ...params } as Protocol.Input.DispatchKeyEventRequest;
    assert.deepEqual(resolveMacEditingCommands(event), commands, JSON.stringify(params));
  }
});
