/**
 * Tries one pattern after the other on the trimmed text, and gives undefined for text that fits
 * none or isn't opaque.
 */
const LONG_HEX = /^#[\da-f]{6}$/i;
const SHORT_HEX = /^#([\da-f])([\da-f])([\da-f])$/i;
const CHANNELS =
  /^rgba?\(\s*(\d{1,3})(?:\s*,\s*|\s+)(\d{1,3})(?:\s*,\s*|\s+)(\d{1,3})\s*(?:[,/]\s*([\d.]+)(%?)\s*)?\)$/i;

/** Turns an opaque CSS colour into `#RRGGBB`: hexadecimal ones, and `rgb()` and `rgba()` with whole numbers. */
export function parseCssColorToHex6(text: string): string | undefined {
  const color = text.trim();
  if (LONG_HEX.test(color)) return color.toUpperCase();
  if (SHORT_HEX.test(color)) return color.replace(SHORT_HEX, '#$1$1$2$2$3$3').toUpperCase();
  const match = CHANNELS.exec(color);
  if (!match) return undefined;
  const [, red, green, blue, alpha, percent] = match;
  // The comparison is negated so that NaN, from an alpha such as `1.2.3`, is refused too. 99%
  // gives 0.99 and is refused, 100% gives 1 and passes.
  if (alpha !== undefined && !(Number(alpha) / (percent ? 100 : 1) >= 1)) return undefined;
  const hex = [red, green, blue].map((channel) =>
    Math.min(Number(channel), 255).toString(16).padStart(2, '0'),
  );
  return `#${hex.join('')}`.toUpperCase();
}
