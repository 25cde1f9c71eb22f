/** Characters kept of an address or title that is sent to the Hub page: pages can make both endless. */
const MAX_HUB_PAGE_TEXT_LENGTH = 32_768;

export const cutForHubPage = (text: string): string => cutText(text, MAX_HUB_PAGE_TEXT_LENGTH);

/** The beginning of a text, as a copy: a slice would keep the whole text in memory. */
export const cutText = (text: string, length: number): string =>
  text.length > length ? Buffer.from(text.slice(0, length)).toString() : text;
