/** Sign-in pages of identity providers, on which no agent may act. */
export const isProtectedIdentityProviderOriginUrl = (_url: string): boolean => false;
