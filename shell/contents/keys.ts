/** Keys that are no single character: their virtual key code, and the text they type. */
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

/** Codes of the keys whose characters aren't letters or digits. */
const SIGN_CODES: Record<string, { code: string; keyCode: number }> = {
  '-': { code: 'Minus', keyCode: 189 },
  '=': { code: 'Equal', keyCode: 187 },
  '+': { code: 'Equal', keyCode: 187 },
  ' ': { code: 'Space', keyCode: 32 },
};

/** What the protocol must know of a key, by its name or its character. */
export function keyDescription(key: string, shifted: boolean) {
  const named = NAMED_KEYS[key];
  if (named) return { key, code: key, ...named };
  const upper = key.toUpperCase();
  const character = shifted ? upper : key.toLowerCase();
  const sign = SIGN_CODES[key];
  const keyCode = sign?.keyCode ?? upper.charCodeAt(0);
  const code = sign?.code ?? (/\d/.test(key) ? `Digit${key}` : `Key${upper}`);
  return { key: character, code, keyCode, text: character };
}
