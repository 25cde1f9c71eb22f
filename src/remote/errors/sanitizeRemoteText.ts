/** Controls, line separators, and characters that reorder text or can't be seen. */
const UNSAFE =
  /[\u0000-\u001f\u007f-\u009f\u061c\u200b\u200e\u200f\u2028-\u202e\u2060-\u2069\ufeff]/g;

/** The one gate through which a host's words reach a window or the log. */
export function sanitizeRemoteText(text: string, max = 500, { keepNewlines = false } = {}): string {
  const lines = keepNewlines ? text.split(/\r\n|\r|\n/) : [text];
  const clean = lines.map((line) => line.replace(UNSAFE, ' ')).join('\n');
  return clean.length > max ? `${clean.slice(0, max)}…` : clean;
}
