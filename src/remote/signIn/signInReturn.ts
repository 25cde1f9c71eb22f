import { AUTH_SUCCESS_PAGE } from '../../util/services.ts';

/** How long after a sign-in the success page may open the application, as browsers may ask the user first. */
export const SIGN_IN_RETURN_MS = 60_000;

/** The address of the success page, which opens the application by its URL scheme. */
export const authSuccessUrl = (scheme: string) =>
  `${AUTH_SUCCESS_PAGE}?app=${encodeURIComponent(scheme)}`;
