/*
 * Lets Chromium hold a session's cookies, and translates between them and the `Cookie` and
 * `Set-Cookie` headers. Both directions first await the browser context, whose id limits the
 * commands to this session. Reading filters the whole list for one address, while writing parses
 * each header and sends the results one by one.
 */
import type { Protocol } from 'devtools-protocol';
import type { BrowserContext } from '../engine/engine.ts';
import { runningEngine } from '../state.ts';

const SAME_SITE: Record<string, Protocol.Network.CookieSameSite> = {
  strict: 'Strict',
  lax: 'Lax',
  none: 'None',
};

/** The cookies of a session. Chromium stores them. */
export class CookieJar {
  #context: () => Promise<BrowserContext>;

  constructor(context: () => Promise<BrowserContext>) {
    this.#context = context;
  }

  async all(): Promise<Protocol.Network.Cookie[]> {
    const { id: browserContextId } = await this.#context();
    const stored = runningEngine().browser.send('Storage.getCookies', { browserContextId });
    return (await stored).cookies;
  }

  /** Stores each cookie alone, since Chromium may refuse some. */
  async set(cookies: Protocol.Network.CookieParam[]): Promise<void> {
    const { id: browserContextId } = await this.#context();
    const { browser } = runningEngine();
    // A refused cookie rejects only its own command, so the others are stored and the caller gets
    // no error.
    await Promise.allSettled(
      cookies.map((cookie) =>
        browser.send('Storage.setCookies', { cookies: [cookie], browserContextId }),
      ),
    );
  }

  /** The `Cookie` header of a request, empty without cookies. */
  async headerFor(url: URL, isOfThirdParty = false): Promise<string> {
    // A domain with a leading dot also covers subdomains: `.site.test` fits `site.test` and
    // `x.site.test`. The added slashes make the path `/docs` fit `/docs/one`, but not
    // `/docsearch`.
    const fits = ({ domain, path, secure, sameSite }: Protocol.Network.Cookie) =>
      (url.hostname === domain || (domain[0] === '.' && `.${url.hostname}`.endsWith(domain))) &&
      `${url.pathname}/`.startsWith(path.endsWith('/') ? path : `${path}/`) &&
      (!secure || /^(https|wss):$/.test(url.protocol)) &&
      (!isOfThirdParty || sameSite === 'None');
    const cookies = (await this.all()).filter(fits);
    return cookies.map(({ name, value }) => `${name}=${value}`).join('; ');
  }

  /** Stores cookies from `Set-Cookie` headers. */
  keep(url: URL, headers: string[]): Promise<void> {
    return this.set(headers.map((header) => parseCookie(url, header)));
  }
}

function parseCookie(url: URL, header: string): Protocol.Network.CookieParam {
  const [pair = '', ...rest] = header.split(';').map((part) => part.trim());
  const attributes = new Map(
    rest.map((part) => {
      const [name = '', value = ''] = part.split('=', 2);
      return [name.toLowerCase(), value];
    }),
  );
  // Only the first `=` separates, so `a=b=c` has the value `b=c`. Without one, `end` is -1: the
  // name is empty and the whole text is the value.
  const end = pair.indexOf('=');
  const maxAge = attributes.get('max-age');
  const expires = attributes.get('expires');
  // `Max-Age` wins over `Expires`. With 60 the cookie ends a minute from now. Without either the
  // result is NaN, so no `expires` is sent and the cookie lasts for the session.
  const until = maxAge ? Date.now() + Number(maxAge) * 1_000 : Date.parse(expires ?? '');
  return {
    name: pair.slice(0, Math.max(end, 0)),
    value: pair.slice(end + 1),
    url: url.href,
    path: attributes.get('path') || undefined,
    domain: attributes.get('domain') || undefined,
    secure: attributes.has('secure'),
    httpOnly: attributes.has('httponly'),
    sameSite: SAME_SITE[attributes.get('samesite')?.toLowerCase() ?? ''],
    ...(Number.isFinite(until) && { expires: until / 1_000 }),
  };
}
