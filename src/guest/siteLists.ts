/**
 * Hosts that the rules for guests know by name, one list for each question. The lists overlap and
 * differ on purpose: don't merge them.
 */
import {
  ACCESS_PROXY_REDIRECT_HOST,
  ACCESS_PROXY_SIGN_IN_HOST,
  ACCOUNT_RECOVERY_HOSTS,
  API_HOST,
  FURTHER_SIGN_IN_HOSTS,
  ORGANIZATION_SIGN_IN_HOST,
  PRIVATE_PRODUCT_HOSTS,
  SEPARATE_APPLICATION_DOMAINS,
  SIGN_IN_HOST,
  TOKEN_SERVICE_HOSTS,
} from '../util/services.ts';

/** Names of clouds' metadata services, blocked with all below them: they hand out credentials. */
export const BLOCKED_METADATA_HOSTS: readonly string[] = [
  'metadata',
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

/** Sign-ins and secrets, with all below them: the network log knows nothing of their traffic. */
export const PROTECTED_EXACT_OR_SUBDOMAIN_HOSTS: readonly string[] = [
  SIGN_IN_HOST,
  ...FURTHER_SIGN_IN_HOSTS,
  ORGANIZATION_SIGN_IN_HOST,
  ...ACCOUNT_RECOVERY_HOSTS,
  ACCESS_PROXY_SIGN_IN_HOST,
  ACCESS_PROXY_REDIRECT_HOST,
  ...['login.microsoftonline.com', 'login.live.com', 'appleid.apple.com'],
  'canvas.instructure.com',
  ...BLOCKED_METADATA_HOSTS,
];
/** Where tokens are handed out: exactly these hosts, from that path on. */
export const PROTECTED_OAUTH_TOKEN_ENDPOINTS: readonly [host: string, path: string][] = [
  ...TOKEN_SERVICE_HOSTS.map((host): [string, string] => [host, '']),
  [API_HOST, '/oauth2/'],
  ['github.com', '/login/oauth/'],
  ['gitlab.com', '/oauth/'],
  ['bitbucket.org', '/site/oauth2/'],
  ['graph.facebook.com', '/oauth/'],
  ['api.twitter.com', '/oauth'],
  ['api.x.com', '/oauth'],
  ['slack.com', '/api/oauth.'],
  ['api.dropboxapi.com', '/oauth2/'],
  ['api.amazon.com', '/auth/o2/'],
];

/** Frames of these, with all below them, take no scripts and show no more than their origin. */
export const IDP_EXACT: readonly string[] = [
  SIGN_IN_HOST,
  ...FURTHER_SIGN_IN_HOSTS,
  ACCESS_PROXY_REDIRECT_HOST,
  ...['login.microsoftonline.com', 'login.live.com', 'appleid.apple.com'],
];
/** Tenants of identity providers, for the network log, for frames and for their prompts. */
export const IDENTITY_TENANT_SUFFIXES: readonly string[] = [
  ...['.okta.com', '.oktapreview.com', '.okta-emea.com'],
  '.auth0.com',
];

/** Frames of these, with all below them, can't ask their user by a card of the Hub page. */
export const PROMPTLESS_SIGN_IN_HOSTS: readonly string[] = [
  SIGN_IN_HOST,
  // All but that of a single product.
  ...FURTHER_SIGN_IN_HOSTS.slice(0, 3),
  ...['login.microsoftonline.com', 'login.live.com', 'appleid.apple.com'],
];

/** Money changes hands here, and below: pages that show these offer agents no tools. */
export const PROTECTED_PAYMENT_HOSTS: readonly string[] = [
  ...PRIVATE_PRODUCT_HOSTS.filter((host) => /^(payments|wallet)\./.test(host)),
  ...['paypal.com', 'venmo.com', 'stripe.com', 'braintreegateway.com', 'adyen.com', 'checkout.com'],
  ...['squareup.com', 'cash.app', 'klarna.com', 'afterpay.com', 'affirm.com', 'worldpay.com'],
  ...['authorize.net', 'cybersource.com', 'mollie.com', 'razorpay.com', 'payu.com', 'skrill.com'],
  ...['alipay.com', 'shop.app', 'pay.amazon.com'],
];

/** Every host at or below one of these is a site of its own: its neighbours belong to others. */
export const SHARED_HOSTING_SUFFIXES: ReadonlySet<string> = new Set([
  ...SEPARATE_APPLICATION_DOMAINS,
  // Web sites and web applications.
  ...['github.io', 'gitlab.io', 'bitbucket.io', 'readthedocs.io', 'neocities.org', 'surge.sh'],
  ...['netlify.app', 'vercel.app', 'pages.dev', 'herokuapp.com', 'onrender.com'],
  ...['fly.dev', 'up.railway.app', 'ondigitalocean.app', 'amplifyapp.com', 'glitch.me'],
  ...['azurewebsites.net', 'azurestaticapps.net', 'cloudapp.azure.com', 'elasticbeanstalk.com'],
  ...['webflow.io', 'wixsite.com', 'weebly.com', 'wordpress.com', 'myshopify.com', 'notion.site'],
  // Functions, files and their delivery.
  ...['workers.dev', 'deno.dev', 'on.aws', 'awsapprunner.com', 'supabase.co'],
  ...['amazonaws.com', 'cloudfront.net', 'blob.core.windows.net', 'web.core.windows.net'],
  ...['azureedge.net', 'digitaloceanspaces.com', 'r2.dev'],
  // Notebooks and workspaces.
  ...['hf.space', 'streamlit.app', 'observableusercontent.com', 'mybinder.org'],
  ...['app.github.dev', 'gitpod.io', 'csb.app', 'stackblitz.io', 'webcontainer.io', 'replit.dev'],
  // Tunnels to somebody's own machine.
  ...['ngrok.io', 'ngrok.app', 'ngrok-free.app', 'trycloudflare.com', 'loca.lt', 'devtunnels.ms'],
  'ts.net',
]);

/** The most used top-level domains that the engine's own list makes secure as a whole. */
export const HSTS_PRELOADED_TLDS: ReadonlySet<string> = new Set([
  ...['app', 'bank', 'boo', 'dad', 'day', 'dev', 'esq', 'foo', 'ing', 'insurance', 'meme', 'mov'],
  ...['new', 'page', 'phd', 'prof', 'zip'],
]);
