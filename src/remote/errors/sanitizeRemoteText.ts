import { replaceMisleading } from '../../util/invisible.ts';

/** The one gate through which a host's words reach a window or the log. */
export function sanitizeRemoteText(text: string, max = 500, { keepNewlines = false } = {}): string {
  const lines = keepNewlines ? text.split(/\r\n|\r|\n/) : [text];
  const clean = lines.map((line) => replaceMisleading(line, ' ')).join('\n');
  return clean.length > max ? `${clean.slice(0, max)}…` : clean;
}
