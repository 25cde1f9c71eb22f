import type { Protocol } from 'devtools-protocol';
import { runningEngine } from '../state.ts';

/** The Cookie header that Chromium's default session would send. */
export async function cookiesFor(url: URL): Promise<string> {
  const { cookies } = await runningEngine().browser.send('Storage.getCookies', {});
  const fits = ({ domain, path, secure }: Protocol.Network.Cookie) =>
    (url.hostname === domain || (domain[0] === '.' && `.${url.hostname}`.endsWith(domain))) &&
    `${url.pathname}/`.startsWith(path.endsWith('/') ? path : `${path}/`) &&
    (!secure || url.protocol === 'https:');
  return cookies
    .filter(fits)
    .map(({ name, value }) => `${name}=${value}`)
    .join('; ');
}

/** Stores what a server's Set-Cookie headers say, but for what Chromium refuses. */
export async function keepCookies(url: URL, headers: string[]): Promise<void> {
  const stored = headers.map((header) =>
    runningEngine().browser.send('Storage.setCookies', { cookies: [parseCookie(url, header)] }),
  );
  await Promise.allSettled(stored);
}

function parseCookie(url: URL, header: string): Protocol.Network.CookieParam {
  const [pair = '', ...rest] = header.split(';').map((part) => part.trim());
  const attributes = new Map(
    rest.map((part) => {
      const [name = '', value = ''] = part.split('=', 2);
      return [name.toLowerCase(), value];
    }),
  );
  const end = pair.indexOf('=');
  const maxAge = attributes.get('max-age');
  const expires = attributes.get('expires');
  const until = maxAge ? Date.now() + Number(maxAge) * 1_000 : Date.parse(expires ?? '');
  return {
    name: pair.slice(0, end),
    value: pair.slice(end + 1),
    url: url.href,
    path: attributes.get('path') || undefined,
    domain: attributes.get('domain') || undefined,
    secure: attributes.has('secure'),
    httpOnly: attributes.has('httponly'),
    ...(Number.isFinite(until) && { expires: until / 1_000 }),
  };
}
