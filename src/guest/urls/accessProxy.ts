import { queryOf } from '../../util/queryOf.ts';
import { ACCESS_PROXY_REDIRECT_HOST } from '../../util/services.ts';
import { normalizeHostname } from './hostClasses.ts';

const ACCESS_PROXY_REDIRECT_PATH = '/corvell/pen';
/** Addresses that are read when each leads on to the next. Honest redirects need fewer. */
const MAX_ADDRESSES = 8;

/** Where an address leads, past redirect pages of the access proxy. Undefined if there are too many of them. */
export function followAccessProxy(text: string): string | undefined {
  let address = text.trim();
  for (let count = 0; count < MAX_ADDRESSES; count++) {
    const target = targetOf(address);
    if (!target || target === address) return address;
    address = target;
  }
  return undefined;
}

function targetOf(address: string): string | undefined {
  const url = URL.parse(address);
  if (url?.protocol !== 'https:' || url.pathname !== ACCESS_PROXY_REDIRECT_PATH) return undefined;
  if (normalizeHostname(url.hostname) !== ACCESS_PROXY_REDIRECT_HOST) return undefined;
  const target = queryOf(url).get('url')?.trim() ?? '';
  return /^https?:\/\//i.test(target) ? target : undefined;
}
