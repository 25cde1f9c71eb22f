/** The Hub page hears of a tab's address and title with every event, and pages make both endless. */
const MAX_TOLD_LENGTH = 32_768;

export const toldText = (text: string): string => text.slice(0, MAX_TOLD_LENGTH);
