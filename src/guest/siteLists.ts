/**
 * Hosts that the rules for guests know by name, one list for each question. The lists overlap and
 * differ on purpose: don't merge them.
 */
import { SIGN_IN_HOST } from '../util/services.ts';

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
