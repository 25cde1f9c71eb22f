/** The scheme of the application's deep links: its name, with dashes for all but letters and digits. */
export function protocolSchemeFor(appName: string): string {
  return appName
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
}

/** Whether the deep link is the one to which the sign-in page redirects the browser after a sign-in. */
export function isOAuthSuccessLink(url: string, scheme: string): boolean {
  const link = URL.parse(url);
  return link?.protocol === `${scheme}:` && link.host === 'oauth-success';
}
