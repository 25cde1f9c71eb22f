/** Decides which frames an agent may act in, and what the Hub page may learn of them. */
import { isRecord } from '../../util/isRecord.ts';
import { pageCall } from '../../util/pageCall.ts';
import { IDENTITY_TENANT_SUFFIXES, IDP_EXACT, PROTECTED_IDP_PUBLIC_HOSTS } from '../siteLists.ts';
import { followAccessProxy } from '../urls/accessProxy.ts';
import { innerUrlOf } from '../urls/webOrigins.ts';
import { type IdentityProviderHosts, isIdentityProviderHost } from './identityProviders.ts';

const IDENTITY_PROVIDERS: IdentityProviderHosts = {
  exact: IDP_EXACT,
  suffixes: IDENTITY_TENANT_SUFFIXES,
  public: PROTECTED_IDP_PUBLIC_HOSTS,
};

/** The DevTools protocol writes "://" for an opaque origin, where page scripts read "null". */
export const isOpaqueOrigin = (origin: string): boolean => /^(null|:\/\/)$/i.test(origin.trim());

/** The frame's origin in lower case. Empty for an opaque one, whatever the frame's address is. */
export function extractFrameOrigin(securityOrigin: string, url: string): string {
  if (isOpaqueOrigin(securityOrigin)) return '';
  return (parseHttpUrl(securityOrigin) ?? parseHttpUrl(url))?.origin.toLowerCase() ?? '';
}

/** Whether the address or origin is that of an identity provider's sign-in page. */
export function isProtectedIdpFrameUrl(url: string): boolean {
  const { hostname = '' } = parseHttpUrl(followAccessProxy(url) ?? '') ?? {};
  return isIdentityProviderHost(hostname, IDENTITY_PROVIDERS);
}

/** Parses a web address, or the one at which a blob was made. */
function parseHttpUrl(text: string): URL | undefined {
  const url = innerUrlOf(text);
  return url && /^https?:$/.test(url.protocol) ? url : undefined;
}

/**
 * Removes the query and fragment, which may hold tokens of sign-ins and payments, before the Hub page gets the
 * address.
 */
export function redactFrameUrl(text: string): string {
  const url = URL.parse(text.trim());
  if (!url) return '';
  const { protocol, pathname } = url;
  const { origin = '' } = parseHttpUrl(text) ?? {};
  if (protocol === 'about:') return protocol + pathname;
  if (protocol === 'blob:') return protocol + origin;
  return origin ? origin + pathname : protocol;
}

/** The origin that the caller expects the frame to have. Undefined if the caller accepts any. */
export function normalizeExpectedOrigin(value: unknown): string | undefined {
  if (value === undefined || value === null) return undefined;
  if (typeof value !== 'string') throw new Error('expectedOrigin must be a string');
  return (
    value
      .trim()
      .toLowerCase()
      .replace(/(?<!\/)\/+$/, '') || undefined
  );
}

export const parseFrameBridgeOptions = (options: unknown): boolean =>
  isRecord(options) && Object.getOwnPropertyDescriptor(options, 'pdfViewerUnmask')?.value === true;

/** The code to put before the agent's. It has no value of its own, so the result stays that of the agent's code. */
export const buildFrameGuardPrelude = (expectedOrigin: string | undefined): string =>
  `${pageCall('frameGuard', expectedOrigin ?? null, IDENTITY_PROVIDERS)};\n`;
