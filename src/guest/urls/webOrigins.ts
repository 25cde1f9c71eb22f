const BLANK_URL = /^(about:blank([?#].*)?)?$/is;

/** Whether the address is `about:blank`, or the empty one of a new window. */
export const isBlankPopupUrl = (url: string): boolean => BLANK_URL.test(url);

/** The origin of an http or https address; undefined for any other. */
export const extractHttpOrigin = (url: string | undefined): string | undefined =>
  webUrl(url)?.origin;

/** An http or https address without its query and fragment; undefined for any other. */
export function extractOriginAndPathname(url: string | undefined): string | undefined {
  const parsed = webUrl(url);
  return parsed && parsed.origin + (parsed.pathname.replace(/(?<!\/)\/+$/, '') || '/');
}

/** The parsed address or, for a `blob:`, the origin of the page that made it. */
export function innerUrlOf(url: string): URL | null {
  const parsed = URL.parse(url.trim());
  return parsed?.protocol === 'blob:' ? URL.parse(parsed.pathname) : parsed;
}

/** The parsed address if it is an http or https one. */
export function webUrl(url: string | undefined, base?: string): URL | undefined {
  const parsed = url === undefined ? null : URL.parse(url, base);
  return parsed && /^https?:$/.test(parsed.protocol) ? parsed : undefined;
}
