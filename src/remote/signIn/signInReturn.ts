import { AUTH_SUCCESS_PAGE } from '../../util/services.ts';

/** How long after a sign-in the success page's link belongs to it: browsers may ask the user first. */
export const SIGN_IN_RETURN_MS = 60_000;

/** The last page of a sign-in, which leads back to the application with that scheme. */
export const authSuccessUrl = (scheme: string) =>
  `${AUTH_SUCCESS_PAGE}?app=${encodeURIComponent(scheme)}`;
