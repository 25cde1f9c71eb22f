import { replaceMisleading } from '../../util/invisible.ts';

/** Cleans and shortens a text from a host. Every such text must pass here before it is shown or logged. */
export function sanitizeRemoteText(text: string, max = 500, { keepNewlines = false } = {}): string {
  const lines = keepNewlines ? text.split(/\r\n|\r|\n/) : [text];
  const clean = lines.map((line) => replaceMisleading(line, ' ')).join('\n');
  return clean.length > max ? `${clean.slice(0, max)}…` : clean;
}
