/** Texts that a viewer's device chooses, fit to be shown and logged. */

/** In code points. */
const MAX_LABEL = 64;
const MAX_LOGGED = 32;
/** The language server relays texts of any length. */
const MAX_READ = 1000;
/** Also what would begin a new line in a question to the user. */
const UNSEEN = /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu;

export const firstOf = (text: string, codePoints: number) =>
  [...text].slice(0, codePoints).join('');

/** Empty if nothing of it can be seen. */
export const plainText = (text: string) =>
  firstOf(text.slice(0, MAX_READ).replace(UNSEEN, '').trim(), MAX_LABEL);

/** What the device calls itself. */
export const sanitizeLabel = (label: string) => plainText(label) || 'Unnamed device';

export const logLabel = (label: string) =>
  JSON.stringify(firstOf(sanitizeLabel(label), MAX_LOGGED));
