/**
 * Control characters, ends of lines, and format characters, which hide, split or reorder the text around them.
 * With these a name can pass itself off as another one.
 */
const INVISIBLE = /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu;
/** Persian, Hindi and many emoji are written with these two. */
const JOINERS = ['\u200c', '\u200d'];

export const hasInvisible = (text: string): boolean => text.search(INVISIBLE) >= 0;

export const withoutInvisible = (text: string): string => text.replace(INVISIBLE, '');

/** What the screen shows of a name, which can't pass itself off as another one then. */
export const visibleText = (text: string): string => withoutInvisible(text).trim();

/** For texts and names that may be in any script: their joiners stay. */
export const replaceMisleading = (text: string, by: string): string =>
  text.replace(INVISIBLE, (character) => (JOINERS.includes(character) ? character : by));
