/** The custom schemes of the application, which declares them before Chromium starts. */
export const customSchemes = new Set<string>();

/**
 * Converts an address with a custom scheme for Chromium, which refuses frames and fetches with unknown schemes.
 * There, `scheme://authority/` is `https://authority.scheme.invalid/`.
 */
export function addressInEngine(url: string): string {
  const [, scheme = '', authority, rest] = /^([\w+.-]+):\/\/([^/?#]*)(.*)$/s.exec(url) ?? [];
  return customSchemes.has(scheme) ? `https://${authority}.${scheme}.invalid${rest}` : url;
}

export function addressInApplication(url: string): string {
  const [, authority, scheme = '', rest] =
    /^https:\/\/([^/?#]*)\.([^./?#]+)\.invalid(.*)$/s.exec(url) ?? [];
  return customSchemes.has(scheme) ? `${scheme}://${authority}${rest}` : url;
}

/** Patterns of requests for custom schemes. Chromium requests images under their original address. */
export const schemePatterns = () =>
  [...customSchemes].flatMap((scheme) => [
    { urlPattern: `${scheme}://*` },
    { urlPattern: `https://*.${scheme}.invalid/*` },
  ]);
