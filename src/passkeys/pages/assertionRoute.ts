/**
 * Decides whether the phone or Chromium serves a page's passkey request. Both functions are sent to the page as
 * source text, where scripts may have replaced the methods of arrays, so they use nothing but their arguments.
 */

/** The options of `navigator.credentials.get` that matter here. */
interface AssertionOptions {
  mediation?: string;
  publicKey?: { allowCredentials?: { transports?: string[] }[] };
}

/** Whether the user's phone serves the request. */
export function shouldUseCableWebAuthnAssertion(
  { mediation, publicKey }: AssertionOptions,
  hasPlatformAuthenticator: boolean,
  isCableAvailable: boolean,
): boolean {
  if (!isCableAvailable || !publicKey || mediation === 'conditional') return false;
  const { allowCredentials } = publicKey;
  if (!allowCredentials?.length) return !hasPlatformAuthenticator;
  let mayBeAnywhere = false;
  let isHere = false;
  let isOnPhone = false;
  for (let i = 0; i < allowCredentials.length; i++) {
    const transports = allowCredentials[i]?.transports;
    if (!transports?.length) mayBeAnywhere = true;
    else {
      for (let j = 0; j < transports.length; j++) {
        if (transports[j] === 'internal') isHere = true;
        if (transports[j] === 'hybrid' || transports[j] === 'cable') isOnPhone = true;
      }
    }
  }
  if (hasPlatformAuthenticator && (mayBeAnywhere || isHere)) return false;
  return mayBeAnywhere || isOnPhone;
}

/** Whether no authenticator that Chromium can reach could ever answer. Chromium would wait for minutes. */
export function isUnfulfillableWebAuthnAssertion(
  { mediation, publicKey }: AssertionOptions,
  hasPlatformAuthenticator: boolean,
): boolean {
  if (!publicKey) return false;
  if (mediation === 'conditional' && !hasPlatformAuthenticator) return true;
  const { allowCredentials } = publicKey;
  if (!allowCredentials?.length) return false;
  for (let i = 0; i < allowCredentials.length; i++) {
    const transports = allowCredentials[i]?.transports;
    if (!transports?.length) return false;
    for (let j = 0; j < transports.length; j++) {
      const isOutOfReach =
        transports[j] === 'hybrid' ||
        transports[j] === 'cable' ||
        (transports[j] === 'internal' && !hasPlatformAuthenticator);
      if (!isOutOfReach) return false;
    }
  }
  return true;
}
