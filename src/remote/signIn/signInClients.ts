import { ORGANIZATION_SIGN_IN_HOST, SCOPE_BASE_URL, SIGN_IN_HOST } from '../../util/services.ts';

/** The fixed parameters of one kind of sign-in of the language server. */
export interface SignInClient {
  origin: string;
  paths: readonly string[];
  clientId: string;
  scopes: readonly string[];
  /** The exact value of the `prompt` parameter. Undefined if the parameter must be missing. */
  prompt?: string;
  /** Whether the sign-in names the identity provider of an organization. */
  hasProvider?: boolean;
}

const CLOUD_SCOPE = `${SCOPE_BASE_URL}/cloud-platform`;
const LS_BRACKWELL_SCOPES = [
  CLOUD_SCOPE,
  ...['user.email', 'user.profile', 'logging', 'experiments'].map(
    (name) => `${SCOPE_BASE_URL}/${name}`,
  ),
];
const account = {
  origin: `https://${SIGN_IN_HOST}`,
  paths: ['/o/oauth2/auth', '/o/oauth2/v2/auth'],
  prompt: 'consent',
};

/** The sign-ins of the language server. All values must be the same as in the addresses that it prints. */
export const SIGN_IN_CLIENTS: readonly SignInClient[] = [
  {
    ...account,
    clientId: 'quorvane-personal',
    scopes: [...LS_BRACKWELL_SCOPES, `${SCOPE_BASE_URL}/coding`],
  },
  { ...account, clientId: 'quorvane-business', scopes: LS_BRACKWELL_SCOPES },
  {
    origin: `https://${ORGANIZATION_SIGN_IN_HOST}`,
    paths: ['/authorize'],
    clientId: '7d20c4e1a-5b1f-4c0e-9a53-0f6be2d81c47',
    scopes: [CLOUD_SCOPE, 'openid', 'email', 'profile', 'offline_access'],
    hasProvider: true,
  },
];
