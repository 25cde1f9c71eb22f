/**
 * Control characters, line separators and format characters. They hide, split or reorder the text around them, so
 * that a name can look like another one.
 */
const INVISIBLE = /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu;
/** The zero-width joiners, without which Persian, Hindi and many emoji can't be written. */
const JOINERS = ['\u200c', '\u200d'];

export const hasInvisible = (text: string): boolean => text.search(INVISIBLE) >= 0;

export const withoutInvisible = (text: string): string => text.replace(INVISIBLE, '');

/** A name as the screen shows it: without invisible characters and outer white space. */
export const visibleText = (text: string): string => withoutInvisible(text).trim();

/** Replaces invisible characters, but keeps the joiners that some scripts need. */
export const replaceMisleading = (text: string, by: string): string =>
  text.replace(INVISIBLE, (character) => (JOINERS.includes(character) ? character : by));
