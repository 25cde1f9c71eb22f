/** Tells addresses of sign-ins that need another place than a tab. */

/** A sign-in that ends outside any page: it must run in the system browser. */
export const isExternalOnlyAuthUrl = (_url: string): boolean => false;

/** An authorisation page that reports back to its opener, so that it needs a popup window. */
export const isOAuthPopupUrl = (_url: string): boolean => false;
