/** Addresses of the icons that the page declares now, also those that a script added late. */
export const run = (): string[] =>
  [...document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i]')]
    .map(({ href }) => href)
    .filter(Boolean);
