/** Decides which addresses a guest may load, by the address as it is written: no name is resolved. */
export type WebviewNavigationValidation = { allowed: true } | { allowed: false; reason: string };

/** Who acts for the Hub page, the agent or a remote viewer may also reach this machine. */
export const TRUSTED_OPENER_ORIGIN = 'http://127.0.0.1';

/** `openerOrigin`: the origin, or any address, of whoever starts the navigation. */
export function validateWebviewNavigationUrl(
  _url: string,
  _openerOrigin?: string,
): WebviewNavigationValidation {
  return { allowed: false, reason: 'Invalid URL' };
}
