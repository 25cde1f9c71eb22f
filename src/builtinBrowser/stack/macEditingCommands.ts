/*
 * Turns a DevTools key event into the names of the editing commands that go with it on macOS. The
 * event's modifier bits and its key code are joined into a chord such as `Meta+KeyA`, which is
 * looked up in a fixed table. Only an exact chord matches, and undefined means that there is
 * nothing to add to the event.
 */
import type { Protocol } from 'devtools-protocol';
import { INPUT_MODIFIERS } from './inputModifiers.ts';

type KeyEvent = Protocol.Input.DispatchKeyEventRequest;

/** Editing commands that macOS itself makes of a key with modifiers, before a page sees the key. */
const MAC_EDITING_COMMANDS: Readonly<Record<string, readonly string[]>> = {
  'Meta+KeyA': ['selectAll'],
  'Meta+KeyC': ['copy'],
  'Meta+KeyV': ['paste'],
  'Shift+Alt+Meta+KeyV': ['pasteAndMatchStyle'],
  'Meta+KeyX': ['cut'],
  'Meta+KeyZ': ['undo'],
  'Shift+Meta+KeyZ': ['redo'],
  'Meta+Backspace': ['deleteToBeginningOfLine'],
  'Alt+Backspace': ['deleteWordBackward'],
  'Alt+Delete': ['deleteWordForward'],
  'Control+KeyH': ['deleteBackward'],
  'Control+KeyD': ['deleteForward'],
  'Control+KeyK': ['deleteToEndOfParagraph'],
  'Meta+ArrowLeft': ['moveToLeftEndOfLine'],
  'Shift+Meta+ArrowLeft': ['moveToLeftEndOfLineAndModifySelection'],
  'Meta+ArrowRight': ['moveToRightEndOfLine'],
  'Shift+Meta+ArrowRight': ['moveToRightEndOfLineAndModifySelection'],
  'Meta+ArrowUp': ['moveToBeginningOfDocument'],
  'Shift+Meta+ArrowUp': ['moveToBeginningOfDocumentAndModifySelection'],
  'Meta+ArrowDown': ['moveToEndOfDocument'],
  'Shift+Meta+ArrowDown': ['moveToEndOfDocumentAndModifySelection'],
  'Alt+ArrowLeft': ['moveWordLeft'],
  'Shift+Alt+ArrowLeft': ['moveWordLeftAndModifySelection'],
  'Alt+ArrowRight': ['moveWordRight'],
  'Shift+Alt+ArrowRight': ['moveWordRightAndModifySelection'],
  'Alt+ArrowUp': ['moveToBeginningOfParagraph'],
  'Shift+Alt+ArrowUp': ['moveToBeginningOfParagraphAndModifySelection'],
  'Alt+ArrowDown': ['moveToEndOfParagraph'],
  'Shift+Alt+ArrowDown': ['moveToEndOfParagraphAndModifySelection'],
  'Control+KeyA': ['moveToBeginningOfParagraph'],
  'Shift+Control+KeyA': ['moveToBeginningOfParagraphAndModifySelection'],
  'Control+KeyE': ['moveToEndOfParagraph'],
  'Shift+Control+KeyE': ['moveToEndOfParagraphAndModifySelection'],
  'Control+KeyB': ['moveBackward'],
  'Shift+Control+KeyB': ['moveBackwardAndModifySelection'],
  'Control+KeyF': ['moveForward'],
  'Shift+Control+KeyF': ['moveForwardAndModifySelection'],
  'Control+KeyP': ['moveUp'],
  'Shift+Control+KeyP': ['moveUpAndModifySelection'],
  'Control+KeyN': ['moveDown'],
  'Shift+Control+KeyN': ['moveDownAndModifySelection'],
};

/**
 * The order in which a chord's modifiers are joined. The table's keys must be written in the same
 * order: an entry `Meta+Shift+KeyZ` would never be found.
 */
const CHORD_ORDER = ['Shift', 'Control', 'Alt', 'Meta'] as const;

/**
 * The editing commands of a key event. Keys sent by the DevTools protocol skip the system's translation,
 * so the commands are sent along with the key. The page's own handler can still cancel them.
 */
export function resolveMacEditingCommands(params: KeyEvent): string[] | undefined {
  const { type, modifiers = 0 } = params;
  // Commands belong to the press, not the release. A caller that has set `commands` itself, even
  // to an empty list, keeps its choice.
  if ((type !== 'keyDown' && type !== 'rawKeyDown') || 'commands' in params) return undefined;
  const { Alt, Control, Meta } = INPUT_MODIFIERS;
  // Shift alone only types a capital or another sign, so it makes no chord.
  if (!(modifiers & (Alt | Control | Meta))) return undefined;
  const code = normalizeMacCommandCode(params);
  if (!code) return undefined;
  // For modifiers 13, which is Shift 8, Meta 4 and Alt 1, this gives Shift, Alt, Meta. With `KeyV`
  // the chord is `Shift+Alt+Meta+KeyV`, which pastes and matches the style.
  const pressed = CHORD_ORDER.filter((name) => modifiers & INPUT_MODIFIERS[name]);
  const chord = [...pressed, code].join('+');
  // Looks only at the table's own entries, not at inherited members, and returns a copy, so a
  // caller that alters the list leaves the table as it was.
  return Object.hasOwn(MAC_EDITING_COMMANDS, chord)
    ? [...(MAC_EDITING_COMMANDS[chord] ?? [])]
    : undefined;
}

/**
 * The physical key's code wins. Without one it is derived from `key`: `a` or `A` gives `KeyA`, `7`
 * gives `Digit7`, and a name such as `ArrowLeft` serves as its own code. If both are missing or
 * blank the result is empty, and the caller stops there.
 */
function normalizeMacCommandCode({ code, key }: KeyEvent): string {
  const given = (code ?? '').trim();
  if (given) return given;
  const named = (key ?? '').trim();
  if (/^[a-z]$/i.test(named)) return `Key${named.toUpperCase()}`;
  return /^\d$/.test(named) ? `Digit${named}` : named;
}
