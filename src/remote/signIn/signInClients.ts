import { ORGANIZATION_SIGN_IN_HOST, SCOPE_BASE_URL, SIGN_IN_HOST } from '../../util/services.ts';

/** One way in which the language server signs its user in, down to all that may vary. */
export interface SignInClient {
  origin: string;
  paths: readonly string[];
  clientId: string;
  scopes: readonly string[];
  /** The whole value of that parameter; without one, the parameter must be missing. */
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

/** All of these must equal what the language server prints. */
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
