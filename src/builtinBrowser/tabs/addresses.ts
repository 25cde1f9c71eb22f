/** Tests of tabs' addresses. They differ on purpose. */

/** The engine shows its own page when a load has failed. */
const ERROR_PAGE = /^chrome-error:/i;

export const isErrorPage = (url: string) => ERROR_PAGE.test(url);

/** Whether the tab has loaded nothing yet but a blank page. */
export const isBlankUrl = (url: string) => /^\s*(about:blank)?\s*$/i.test(url);

/** Whether a tab that is created again should open the address. */
export const isWorthReturningTo = (url: string) =>
  url !== '' && url !== 'about:blank' && !isErrorPage(url);
