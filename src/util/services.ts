// The only file that names hosts of the maker.

export const LS_API_SERVER_URL = 'https://models.quorvane.example';
export const LS_VANTEL_ENDPOINT = 'https://vantel.quorvane.example';
export const SIGN_IN_HOST = 'accounts.quorvane.example';
/** Further hosts with sign-in pages, for the maker's staff among others. */
export const FURTHER_SIGN_IN_HOSTS = [
  'myaccount.quorvane.example',
  'login.corp.quorvane.example',
  'idp.corp.quorvane.example',
  'accounts.video.quorvane.example',
];
/** Sites through which an account can be entered without its password. */
export const ACCOUNT_RECOVERY_HOSTS = ['recovery.quorvane.example', 'passkeys.quorvane.example'];
/** Redirects to the address in its query parameter "url". */
export const ACCESS_PROXY_REDIRECT_HOST = 'access.corp.quorvane.example';
export const ACCESS_PROXY_SIGN_IN_HOST = 'login.access.corp.quorvane.example';
/** Signs members of organizations in, through their own identity providers. */
export const ORGANIZATION_SIGN_IN_HOST = 'auth.cloud.quorvane.example';
/** Services that only hand out tokens and tell who a user is. */
export const TOKEN_SERVICE_HOSTS = ['tokens', 'exchange', 'identity', 'sessions'].map(
  (name) => `${name}.apis.quorvane.example`,
);
/** Host of many APIs. Those for sign-ins have paths below "/oauth2/". */
export const API_HOST = 'apis.quorvane.example';
/** Domain of the maker's internal sites. */
export const CORPORATE_DOMAIN = 'corp.quorvane.example';
/** Sites where users keep private data or manage their accounts. */
export const PRIVATE_PRODUCT_HOSTS = [
  ...['mail', 'calendar', 'contacts', 'documents', 'files', 'photos', 'notes', 'tasks', 'chat'],
  ...['meetings', 'groups', 'voice', 'history', 'location', 'health', 'home', 'payments'],
  ...['wallet', 'subscriptions', 'passwords', 'admin', 'ads', 'analytics'],
  ...['console.cloud', 'shell.cloud', 'notebooks.cloud'],
].map((name) => `${name}.quorvane.example`);
/** How the maker's access tokens and API keys begin. */
export const ACCESS_TOKEN_PREFIX = 'qvat-';
export const API_KEY_PREFIX = 'QvKy';
/** Prefix of every OAuth scope. */
export const SCOPE_BASE_URL = 'https://apis.quorvane.example/auth';
/** The last page of a sign-in, which leads back to the application. */
export const AUTH_SUCCESS_PAGE = 'https://quorvane.example/auth-success';
export const DOCS_URL = 'https://quorvane.example/docs';
/** Service that tells the newest build of the separate IDE for each platform. */
export const IDE_DOWNLOAD_SERVICE_URL = 'https://ide.quorvane.example';
export const WEB_FONT_URL = 'https://fonts.quorvane.example/inter.css?weights=400,500,600,700';
/** Lists the released versions with their build ids. */
export const DEFAULT_UPDATER_BASE_URL = 'https://updates.quorvane.example';
export const PUBLIC_ARTIFACT_BASE_URL = 'https://artifacts.quorvane.example';
/** Domains whose hosts are separate applications, each with its own data. */
export const SEPARATE_APPLICATION_DOMAINS = ['quorvane.example', 'quorvane-apps.example'];
