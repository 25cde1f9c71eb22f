/*
 * Tells whether an address leads to a sign-in page where the preload script leaves `prompt` as it
 * is: proxy redirects are followed first, and only the final address's normalised host is compared
 * with the lists.
 */
import { isIdentityProviderHost } from '../frames/identityProviders.ts';
import {
  IDENTITY_TENANT_SUFFIXES,
  PROMPTLESS_SIGN_IN_HOSTS,
  PROTECTED_IDP_PUBLIC_HOSTS,
} from '../siteLists.ts';
import { followAccessProxy } from '../urls/accessProxy.ts';
import { extractNormalizedHostname } from '../urls/hostClasses.ts';

const SIGN_IN_HOSTS = {
  exact: PROMPTLESS_SIGN_IN_HOSTS,
  suffixes: IDENTITY_TENANT_SUFFIXES,
  public: PROTECTED_IDP_PUBLIC_HOSTS,
};

/** Whether the address is, or redirects to, a protected sign-in page. */
export const isProtectedIdentityProviderUrl = (url: string): boolean =>
  isIdentityProviderHost(extractNormalizedHostname(followAccessProxy(url) ?? ''), SIGN_IN_HOSTS);
