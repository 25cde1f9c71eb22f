const BLANK_URL = /^(about:blank([?#].*)?)?$/is;

/** The empty address of a new window counts as blank too. */
export const isBlankPopupUrl = (url: string): boolean => BLANK_URL.test(url);

/** The origin of a web address; nothing for any other. */
export const extractHttpOrigin = (url: string | undefined): string | undefined =>
  webUrl(url)?.origin;

/** Tells whether a web page is still at the same place, whatever its query and fragment. */
export function extractOriginAndPathname(url: string | undefined): string | undefined {
  const parsed = webUrl(url);
  return parsed && parsed.origin + (parsed.pathname.replace(/(?<!\/)\/+$/, '') || '/');
}

/** The address itself or, for a blob, the one that it was made at. */
export function innerUrlOf(url: string): URL | null {
  const parsed = URL.parse(url.trim());
  return parsed?.protocol === 'blob:' ? URL.parse(parsed.pathname) : parsed;
}

/** Nothing for what isn't an address of the web. */
export function webUrl(url: string | undefined, base?: string): URL | undefined {
  const parsed = url === undefined ? null : URL.parse(url, base);
  return parsed && /^https?:$/.test(parsed.protocol) ? parsed : undefined;
}
