import { WINDOW_ORIGIN } from '../util/product.ts';

/** How to reach the local language server. */
const active = { port: 0, csrfToken: '' };

/** Notes how to reach the local language server. Fields that aren't given stay as they are. */
export function setActiveLanguageServerAuth(change: Partial<typeof active>): void {
  Object.assign(active, change);
}

/** Port of the local language server, 0 while none runs. */
export const getActiveLsPort = () => active.port;
export const getActiveLsCsrfToken = () => active.csrfToken;
/** Origin of the local language server, undefined while none runs. */
export const getActiveLsBaseUrl = () =>
  active.port ? `${WINDOW_ORIGIN}:${active.port}` : undefined;
