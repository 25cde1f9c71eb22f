/** Makes texts that remote devices choose fit to be shown and logged. */
import { visibleText } from '../../util/invisible.ts';

/** Code points of a device's name, and of those that are logged. */
const MAX_LABEL = 64;
const MAX_LOGGED = 32;
/** Characters that are looked at: the language server relays texts of any length. */
const MAX_READ = 1000;

export const firstCodePoints = (text: string, codePoints: number) =>
  [...text].slice(0, codePoints).join('');

/** The visible beginning of a text. May be empty. */
export const plainText = (text: string) =>
  firstCodePoints(visibleText(text.slice(0, MAX_READ)), MAX_LABEL);

/** The name that a device gives itself. */
export const sanitizeLabel = (label: string) => plainText(label) || 'Unnamed device';

export const logLabel = (label: string) =>
  JSON.stringify(firstCodePoints(sanitizeLabel(label), MAX_LOGGED));
