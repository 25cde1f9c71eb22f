import { queryOf } from '../../util/queryOf.ts';
import { ACCESS_PROXY_REDIRECT_HOST } from '../../util/services.ts';
import { normalizeHostname } from './hostClasses.ts';

const ACCESS_PROXY_REDIRECT_PATH = '/corvell/pen';

/** Where the access proxy's redirect page leads. Undefined for all other addresses. */
export function accessProxyTarget(url: URL): string | undefined {
  const { protocol, hostname, pathname } = url;
  if (protocol !== 'https:' || pathname !== ACCESS_PROXY_REDIRECT_PATH) return undefined;
  if (normalizeHostname(hostname) !== ACCESS_PROXY_REDIRECT_HOST) return undefined;
  const target = queryOf(url).get('url')?.trim() ?? '';
  return /^https?:\/\//i.test(target) ? target : undefined;
}
