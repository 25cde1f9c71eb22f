import type { Input } from 'electron';
import { shortcutKey } from '../../windows/shortcuts.ts';

const HUB_GLOBAL_SHORTCUT_KEYS = ['l', 't', 'w', 'k', ',', 'b', 'q'];
const HUB_SHIFT_SHORTCUT_KEYS = ['n', 't'];

/** Reads a key the way the Hub's own shortcuts are meant on each system. */
export function readHubChord(input: Input, platform = process.platform) {
  const { meta, control, alt, shift, code } = input;
  // Cyrillic keyboards have a letter on that key.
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
    /** The shortcut modifier alone, or with Shift. */
    hasPrimaryOnly,
    isTabCycling,
    isHubShortcut: hasPrimaryOnly && keys.includes(key),
    /** As keyboards with Latin letters have it. */
    key: input.key.toLowerCase() === key ? input.key : key,
    isRepeat: input.isAutoRepeat || held.includes('isautorepeat'),
  };
}
