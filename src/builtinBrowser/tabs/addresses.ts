/** Questions about addresses of tabs. They differ on purpose. */

/** Scheme of the engine's own pages for loads that failed. */
const ERROR_PAGE = /^chrome-error:/i;

export const isErrorPage = (url: string) => ERROR_PAGE.test(url);

/** No page has been asked for: the tab is still free for the one that it was made for. */
export const isBlankUrl = (url: string) => /^\s*(about:blank)?\s*$/i.test(url);

/** A page that a new tab for the same key should open again. */
export const isWorthReturningTo = (url: string) =>
  url !== '' && url !== 'about:blank' && !isErrorPage(url);
