/** Links to icons that are read, and the length of each. The rest is ignored. */
const MAX_LINKS = 16;
const MAX_LINK_LENGTH = 16 * 1024;

/** Addresses of the icons that the page declares now, also those that a script added late. */
export const run = (): string[] =>
  [...document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i]')]
    .slice(0, MAX_LINKS)
    .map(({ href }) => href)
    .filter((href) => href && href.length <= MAX_LINK_LENGTH);
