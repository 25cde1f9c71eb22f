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

/** Hosts of cloud metadata services, blocked with their subdomains: they hand out credentials. */
export const BLOCKED_METADATA_HOSTS: readonly string[] = [
  'metadata',
  'instance-data',
  'instance-data.ec2.internal',
];

/** Host of the maker's account sign-in. */
export const ACCOUNT_SIGN_IN_HOST = SIGN_IN_HOST;

/** Host of the product family's web site, whose "/oauth-callback" hands a sign-in over to an application. */
export const FAMILY_WEB_SITE_HOST = 'quorvane.example';

/** Hosts that serve nothing but sign-ins. */
export const OAUTH_DEDICATED_HOSTS: ReadonlySet<string> = new Set([
  ACCOUNT_SIGN_IN_HOST,
  'login.microsoftonline.com',
  'login.live.com',
  'login.yahoo.com',
]);

/** Ends of the hosts on which identity providers sign in their customers' users. */
export const OAUTH_HOST_SUFFIXES: readonly string[] = [
  '.okta.com',
  '.auth0.com',
  '.onelogin.com',
  '.pingidentity.com',
  '.duosecurity.com',
];

/** Hosts that also have sign-ins which report back to the page that opened them. */
export const CODE_HOSTING_HOSTS: readonly string[] = ['github.com', 'www.github.com'];
export const DEVICE_ACCOUNT_HOSTS: readonly string[] = ['appleid.apple.com'];
export const SOCIAL_NETWORK_HOSTS: readonly string[] = ['facebook.com', 'www.facebook.com'];
export const TEAM_CHAT_HOSTS: readonly string[] = ['slack.com'];
export const VOICE_CHAT_HOSTS: readonly string[] = ['discord.com'];

/** Sign-in hosts, with their subdomains, where agents can't upload files, call page tools or set the page's size. */
export const PROTECTED_IDP_EXACT_HOSTS: readonly string[] = [
  SIGN_IN_HOST,
  ...FURTHER_SIGN_IN_HOSTS,
  ACCESS_PROXY_REDIRECT_HOST,
  ACCESS_PROXY_SIGN_IN_HOST,
  'login.microsoftonline.com',
  'login.live.com',
  'appleid.apple.com',
];
/** Ends of identity providers' customer hosts, which are protected like `PROTECTED_IDP_EXACT_HOSTS`. */
export const PROTECTED_IDP_WILDCARD_SUFFIXES: readonly string[] = [
  ...['.okta.com', '.oktapreview.com', '.okta-emea.com'],
  '.auth0.com',
  '.onelogin.com',
  '.pingidentity.com',
  '.duosecurity.com',
];
/** Hosts of identity providers' public pages, such as their documentation, which need no protection. */
export const PROTECTED_IDP_PUBLIC_HOSTS: readonly string[] = [
  ...['docs', 'developer', 'help', 'support', 'status'].map((name) => `${name}.okta.com`),
  ...['docs', 'developer', 'help', 'support', 'community', 'status'].map(
    (name) => `${name}.auth0.com`,
  ),
];

/** Hosts of sign-ins and secrets whose requests, with those to subdomains, are kept out of the network log. */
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
/** Endpoints that issue tokens, kept out of the network log, too: exact hosts, and how the path begins. */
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

/** Sign-in hosts, with their subdomains, in whose frames agents run no scripts and see nothing but the origin. */
export const IDP_EXACT: readonly string[] = [
  SIGN_IN_HOST,
  ...FURTHER_SIGN_IN_HOSTS,
  ACCESS_PROXY_REDIRECT_HOST,
  ...['login.microsoftonline.com', 'login.live.com', 'appleid.apple.com'],
];
/** Ends of identity providers' customer hosts, for the rules about the network log, frames and prompts. */
export const IDENTITY_TENANT_SUFFIXES: readonly string[] = [
  ...['.okta.com', '.oktapreview.com', '.okta-emea.com'],
  '.auth0.com',
];

/** Sign-in hosts, with their subdomains, whose frames can't show a `prompt` in the Hub page. */
export const PROMPTLESS_SIGN_IN_HOSTS: readonly string[] = [
  SIGN_IN_HOST,
  // All but that of a single product.
  ...FURTHER_SIGN_IN_HOSTS.slice(0, 3),
  ...['login.microsoftonline.com', 'login.live.com', 'appleid.apple.com'],
];

/** Payment hosts: pages that show one of them, or a subdomain, offer agents no tools. */
export const PROTECTED_PAYMENT_HOSTS: readonly string[] = [
  ...PRIVATE_PRODUCT_HOSTS.filter((host) => /^(payments|wallet)\./.test(host)),
  ...['paypal.com', 'venmo.com', 'stripe.com', 'braintreegateway.com', 'adyen.com', 'checkout.com'],
  ...['squareup.com', 'cash.app', 'klarna.com', 'afterpay.com', 'affirm.com', 'worldpay.com'],
  ...['authorize.net', 'cybersource.com', 'mollie.com', 'razorpay.com', 'payu.com', 'skrill.com'],
  ...['alipay.com', 'shop.app', 'pay.amazon.com'],
];

/** Domains whose subdomains belong to different owners, so that each host is a site of its own. */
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
  // Tunnels to developers' own machines.
  ...['ngrok.io', 'ngrok.app', 'ngrok-free.app', 'trycloudflare.com', 'loca.lt', 'devtunnels.ms'],
  'ts.net',
]);

/** The most used top-level domains whose sites the engine loads over HTTPS only. */
export const HSTS_PRELOADED_TLDS: ReadonlySet<string> = new Set([
  ...['app', 'bank', 'boo', 'dad', 'day', 'dev', 'esq', 'foo', 'ing', 'insurance', 'meme', 'mov'],
  ...['new', 'page', 'phd', 'prof', 'zip'],
]);
