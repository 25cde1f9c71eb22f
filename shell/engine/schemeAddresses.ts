/** Declared before the engine starts. */
export const customSchemes = new Set<string>();

/**
 * Chromium knows no further schemes: it refuses frames and fetches of them. Inside it,
 * `scheme://authority/` is therefore `https://authority.scheme.invalid/`.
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

/** What the engine must show the shell of each scheme. Images come under their own address. */
export const schemePatterns = () =>
  [...customSchemes].flatMap((scheme) => [
    { urlPattern: `${scheme}://*` },
    { urlPattern: `https://*.${scheme}.invalid/*` },
  ]);
