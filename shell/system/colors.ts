export interface Color {
  r: number;
  g: number;
  b: number;
  a: number;
}

/** Reads a colour as Electron does: #RGB, #ARGB, #RRGGBB or #AARRGGBB. */
export function parseColor(text: string): Color {
  const digits = text.replace(/^#/, '');
  const wide = digits.length < 6 ? [...digits].map((digit) => digit + digit).join('') : digits;
  const argb = wide.length === 6 ? `FF${wide}` : wide;
  const [a = 255, r = 0, g = 0, b = 0] = Buffer.from(argb, 'hex');
  return { r, g, b, a: a / 255 };
}
