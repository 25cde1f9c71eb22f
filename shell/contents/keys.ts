/** Keys that aren't a single character, with their virtual key code and the text that they type. */
const NAMED_KEYS: Record<string, { keyCode: number; text?: string }> = {
  Enter: { keyCode: 13, text: '\r' },
  Tab: { keyCode: 9 },
  Backspace: { keyCode: 8 },
  Delete: { keyCode: 46 },
  Escape: { keyCode: 27 },
  ArrowLeft: { keyCode: 37 },
  ArrowUp: { keyCode: 38 },
  ArrowRight: { keyCode: 39 },
  ArrowDown: { keyCode: 40 },
  F5: { keyCode: 116 },
  F12: { keyCode: 123 },
};

/** A key of a US keyboard: its characters, its code, and its virtual key code. */
type SignKey = [signs: string, code: string, keyCode: number];

const SIGN_KEYS: SignKey[] = [
  [' ', 'Space', 32],
  [';:', 'Semicolon', 186],
  ['=+', 'Equal', 187],
  [',<', 'Comma', 188],
  ['-_', 'Minus', 189],
  ['.>', 'Period', 190],
  ['/?', 'Slash', 191],
  ['`~', 'Backquote', 192],
  ['[{', 'BracketLeft', 219],
  ['\\|', 'Backslash', 220],
  [']}', 'BracketRight', 221],
  [`'"`, 'Quote', 222],
  ...[...')!@#$%^&*('].map(
    (sign, digit): SignKey => [`${digit}${sign}`, `Digit${digit}`, 48 + digit],
  ),
];

/** Describes a key for the protocol, by its name or its character. */
export function keyDescription(key: string, shifted: boolean) {
  const named = NAMED_KEYS[key];
  if (named) return { key, code: key, ...named };
  const upper = key.toUpperCase();
  const character = shifted ? upper : key.toLowerCase();
  const letter: SignKey = [key, `Key${upper}`, upper.charCodeAt(0)];
  const [, code, keyCode] = SIGN_KEYS.find(([signs]) => signs.includes(key)) ?? letter;
  return { key: character, code, keyCode, text: character };
}
