/** A page makes its address as long as it likes, and the Hub page hears of it with every event. */
const MAX_TOLD_LENGTH = 32_768;

export const toldAddress = (url: string): string => url.slice(0, MAX_TOLD_LENGTH);
