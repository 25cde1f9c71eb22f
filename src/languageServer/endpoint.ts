import { WINDOW_ORIGIN } from '../util/product.ts';

/** How to reach the local language server. The port is 0 while none runs. */
const active = { port: 0, csrfToken: '' };

/** Changes only the fields that are given. */
export function setActiveLanguageServerAuth(change: Partial<typeof active>): void {
  Object.assign(active, change);
}

export const getActiveLsPort = () => active.port;
export const getActiveLsCsrfToken = () => active.csrfToken;
export const getActiveLsBaseUrl = () =>
  active.port ? `${WINDOW_ORIGIN}:${active.port}` : undefined;
