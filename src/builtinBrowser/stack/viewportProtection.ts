import { isProtectedIdentityProviderOriginUrl } from '../../guest/files/protectedSignIns.ts';
import { normalizeHostname } from '../../guest/urls/hostClasses.ts';
import { isExternalOnlyAuthUrl } from '../../guest/urls/signInUrls.ts';
import { ACCESS_PROXY_REDIRECT_HOST } from '../../util/services.ts';

const ACCESS_PROXY_REDIRECT_PATH = '/corvell/pen';
/** Redirects may be wrapped in one another; more than this are no honest ones. */
const MAX_URLS = 8;

/** Whether the address is, or leads to, a sign-in page: such a page always sees its true size. */
export function isProtectedViewportOverrideUrl(rawUrl: string): boolean {
  let url = rawUrl.trim();
  for (let examined = 0; url && examined < MAX_URLS; examined++) {
    if (isExternalOnlyAuthUrl(url)) return true;
    const parsed = URL.parse(url);
    if (!parsed) return false;
    const target = redirectTarget(parsed);
    if (!target || target === url) return isProtectedIdentityProviderOriginUrl(url);
    url = target;
  }
  return false;
}

function redirectTarget({ protocol, hostname, pathname, searchParams }: URL): string | undefined {
  if (protocol !== 'https:' || pathname !== ACCESS_PROXY_REDIRECT_PATH) return undefined;
  if (normalizeHostname(hostname) !== ACCESS_PROXY_REDIRECT_HOST) return undefined;
  const target = searchParams.get('url')?.trim() ?? '';
  return /^https?:\/\//i.test(target) ? target : undefined;
}
