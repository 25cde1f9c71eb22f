/**
 * Hosts that the rules for guests know by name, one list for each question. The lists overlap and
 * differ on purpose: don't merge them.
 */
import {
  ACCESS_PROXY_REDIRECT_HOST,
  ACCESS_PROXY_SIGN_IN_HOST,
  FURTHER_SIGN_IN_HOSTS,
  SIGN_IN_HOST,
} from '../util/services.ts';

/** Names of a cloud's metadata service, blocked with all below them: it hands out credentials. */
export const BLOCKED_METADATA_HOSTS: readonly string[] = [
  'instance-data',
  'instance-data.ec2.internal',
];

/** The maker's account sign-in. */
export const ACCOUNT_SIGN_IN_HOST = SIGN_IN_HOST;

/** The product family's web site, whose "/oauth-callback" hands a sign-in over to an application. */
export const FAMILY_WEB_SITE_HOST = 'quorvane.example';

/** Nothing but sign-ins lives here. */
export const OAUTH_DEDICATED_HOSTS: ReadonlySet<string> = new Set([
  ACCOUNT_SIGN_IN_HOST,
  'login.microsoftonline.com',
  'login.live.com',
  'login.yahoo.com',
]);

/** Tenants of identity providers. */
export const OAUTH_HOST_SUFFIXES: readonly string[] = [
  '.okta.com',
  '.auth0.com',
  '.onelogin.com',
  '.pingidentity.com',
  '.duosecurity.com',
];

/** Sites that also have sign-ins which report back to their opener. */
export const CODE_HOSTING_HOSTS: readonly string[] = ['github.com', 'www.github.com'];
export const DEVICE_ACCOUNT_HOSTS: readonly string[] = ['appleid.apple.com'];
export const SOCIAL_NETWORK_HOSTS: readonly string[] = ['facebook.com', 'www.facebook.com'];
export const TEAM_CHAT_HOSTS: readonly string[] = ['slack.com'];
export const VOICE_CHAT_HOSTS: readonly string[] = ['discord.com'];

/** Sign-in pages, with all below them, that take no uploads, tools or made-up sizes. */
export const PROTECTED_IDP_EXACT_HOSTS: readonly string[] = [
  SIGN_IN_HOST,
  ...FURTHER_SIGN_IN_HOSTS,
  ACCESS_PROXY_REDIRECT_HOST,
  ACCESS_PROXY_SIGN_IN_HOST,
  'login.microsoftonline.com',
  'login.live.com',
  'appleid.apple.com',
];
/** Tenants of identity providers, for the same rules. */
export const PROTECTED_IDP_WILDCARD_SUFFIXES: readonly string[] = [
  ...['.okta.com', '.oktapreview.com', '.okta-emea.com'],
  '.auth0.com',
  '.onelogin.com',
  '.pingidentity.com',
  '.duosecurity.com',
];
/** Public pages of those providers, on which nobody signs in. */
export const PROTECTED_IDP_PUBLIC_HOSTS: readonly string[] = [
  ...['docs', 'developer', 'help', 'support', 'status'].map((name) => `${name}.okta.com`),
  ...['docs', 'developer', 'help', 'support', 'community', 'status'].map(
    (name) => `${name}.auth0.com`,
  ),
];
