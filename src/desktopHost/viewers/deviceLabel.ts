/** Texts that a viewer's device chooses, fit to be shown and logged. */
import { visibleText } from '../../util/invisible.ts';

/** In code points. */
const MAX_LABEL = 64;
const MAX_LOGGED = 32;
/** The language server relays texts of any length. */
const MAX_READ = 1000;

export const firstOf = (text: string, codePoints: number) =>
  [...text].slice(0, codePoints).join('');

/** Empty if nothing of it can be seen. */
export const plainText = (text: string) => firstOf(visibleText(text.slice(0, MAX_READ)), MAX_LABEL);

/** What the device calls itself. */
export const sanitizeLabel = (label: string) => plainText(label) || 'Unnamed device';

export const logLabel = (label: string) =>
  JSON.stringify(firstOf(sanitizeLabel(label), MAX_LOGGED));
