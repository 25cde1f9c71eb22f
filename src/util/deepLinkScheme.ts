/** The scheme of the application's own links: its name with everything else turned into dashes. */
export function protocolSchemeFor(appName: string): string {
  return appName
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
}

/** Whether a link is the one that the family's sign-in page sends the browser to at the end. */
export function isOAuthSuccessLink(url: string, scheme: string): boolean {
  const link = URL.parse(url);
  return link?.protocol === `${scheme}:` && link.host === 'oauth-success';
}
