/** Addresses of the maker's services. Nothing else in the application names one of its hosts. */
export const LS_API_SERVER_URL = 'https://models.quorvane.example';
export const LS_VANTEL_ENDPOINT = 'https://vantel.quorvane.example';
export const SIGN_IN_HOST = 'accounts.quorvane.example';
/** Where the maker's people and guests sign in, beside the account's own host. */
export const FURTHER_SIGN_IN_HOSTS = [
  'myaccount.quorvane.example',
  'login.corp.quorvane.example',
  'idp.corp.quorvane.example',
  'accounts.video.quorvane.example',
];
/** Lead into an account without its password. */
export const ACCOUNT_RECOVERY_HOSTS = ['recovery.quorvane.example', 'passkeys.quorvane.example'];
/** Leads on to the address in its parameter "url". */
export const ACCESS_PROXY_REDIRECT_HOST = 'access.corp.quorvane.example';
export const ACCESS_PROXY_SIGN_IN_HOST = 'login.access.corp.quorvane.example';
/** Signs the people of organizations in, through their own identity providers. */
export const ORGANIZATION_SIGN_IN_HOST = 'auth.cloud.quorvane.example';
/** All that these do is hand out tokens and tell who somebody is. */
export const TOKEN_SERVICE_HOSTS = ['tokens', 'exchange', 'identity', 'sessions'].map(
  (name) => `${name}.apis.quorvane.example`,
);
/** Answers for many services; its sign-ins lie under "/oauth2/". */
export const API_HOST = 'apis.quorvane.example';
/** The maker's own people work at and below it. */
export const CORPORATE_DOMAIN = 'corp.quorvane.example';
/** Where users keep private things, or control their accounts. */
export const PRIVATE_PRODUCT_HOSTS = [
  ...['mail', 'calendar', 'contacts', 'documents', 'files', 'photos', 'notes', 'tasks', 'chat'],
  ...['meetings', 'groups', 'voice', 'history', 'location', 'health', 'home', 'payments'],
  ...['wallet', 'subscriptions', 'passwords', 'admin', 'ads', 'analytics'],
  ...['console.cloud', 'shell.cloud', 'notebooks.cloud'],
].map((name) => `${name}.quorvane.example`);
/** How the maker's access tokens and API keys begin. */
export const ACCESS_TOKEN_PREFIX = 'qvat-';
export const API_KEY_PREFIX = 'QvKy';
/** Begins the name of each right that a sign-in can ask for. */
export const SCOPE_BASE_URL = 'https://apis.quorvane.example/auth';
/** The last page of a sign-in, which leads back to the application. */
export const AUTH_SUCCESS_PAGE = 'https://quorvane.example/auth-success';
export const DOCS_URL = 'https://quorvane.example/docs';
/** Knows the newest build of the separate IDE for each platform. */
export const IDE_DOWNLOAD_SERVICE_URL = 'https://ide.quorvane.example';
export const WEB_FONT_URL = 'https://fonts.quorvane.example/inter.css?weights=400,500,600,700';
/** Lists the released versions with their build ids. */
export const DEFAULT_UPDATER_BASE_URL = 'https://updates.quorvane.example';
export const PUBLIC_ARTIFACT_BASE_URL = 'https://artifacts.quorvane.example';
/** Each host at or below these is an application of its own, with its own data. */
export const SEPARATE_APPLICATION_DOMAINS = ['quorvane.example', 'quorvane-apps.example'];
