/** The Hub page hears of a tab's address and title with every event, and pages make both endless. */
const MAX_TOLD_LENGTH = 32_768;

export const toldText = (text: string): string => cutText(text, MAX_TOLD_LENGTH);

/** The beginning as a text of its own: a mere part would keep the whole in memory. */
export const cutText = (text: string, length: number): string =>
  text.length > length ? Buffer.from(text.slice(0, length)).toString() : text;
