import type { Input } from 'electron';
import { shortcutKey } from '../../windows/shortcuts.ts';

const HUB_GLOBAL_SHORTCUT_KEYS = ['l', 't', 'w', 'k', ',', 'b', 'q'];
const HUB_SHIFT_SHORTCUT_KEYS = ['n', 't'];

/** Reads a key event as a shortcut of the Hub, by the platform's modifier keys. */
export function readHubChord(input: Input, platform = process.platform) {
  const { meta, control, alt, shift, code } = input;
  // On a Cyrillic keyboard the comma's key gives a letter, and `shortcutKey` returns the key's code.
  const key = shortcutKey(input).replace('comma', ',');
  const held = (input.modifiers ?? []).map((name) => name.toLowerCase());
  const hasAltGr = held.includes('altgr') || held.includes('alt');
  const onMac = platform === 'darwin';
  const primary = onMac ? meta : control;
  const others = (onMac ? control : meta) || alt || hasAltGr;
  const hasPrimaryOnly = primary && !others;
  const isTabCycling = control && !meta && !alt && !hasAltGr && (key === 'tab' || code === 'Tab');
  const keys = shift ? HUB_SHIFT_SHORTCUT_KEYS : HUB_GLOBAL_SHORTCUT_KEYS;
  return {
    /** The platform's shortcut modifier is held, with no other one but perhaps Shift. */
    hasPrimaryOnly,
    isTabCycling,
    isHubShortcut: hasPrimaryOnly && keys.includes(key),
    /** The key as on a keyboard with Latin letters. */
    key: input.key.toLowerCase() === key ? input.key : key,
    isRepeat: input.isAutoRepeat || held.includes('isautorepeat'),
  };
}
