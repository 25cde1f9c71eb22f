import type { Protocol } from 'devtools-protocol';
import { HSTS_PRELOADED_TLDS } from '../siteLists.ts';

const HEADER = 'strict-transport-security';
const MAX_AGE = /^max-age\s*=\s*("?)(\d+)\1$/;

/** Hosts that have asked one session by HSTS to load them over valid HTTPS only. */
export class HstsHosts {
  /** HSTS hosts, each with whether its subdomains are included. */
  readonly #hosts = new Map<string, boolean>();

  /** Reads the HSTS header of a response. Only one that came over a valid HTTPS connection counts. */
  record({ url, headers, securityState }: Protocol.Network.Response): void {
    const { protocol, hostname = '' } = URL.parse(url) ?? {};
    if (securityState !== 'secure' || protocol !== 'https:') return;
    const name = Object.keys(headers).find((key) => key.toLowerCase() === HEADER);
    const directives = headers[name ?? '']?.split(';').map((part) => part.trim().toLowerCase());
    const maxAge = directives?.map((part) => MAX_AGE.exec(part)?.[2]).find(Boolean);
    if (!directives || maxAge === undefined) return;
    if (Number(maxAge) === 0) this.#hosts.delete(hostname);
    else this.#hosts.set(hostname, directives.includes('includesubdomains'));
  }

  includes(hostname: string): boolean {
    const labels = hostname.replace(/(?<!\.)\.+$/, '').split('.');
    if (HSTS_PRELOADED_TLDS.has(labels.at(-1) ?? '')) return true;
    if (this.#hosts.has(hostname)) return true;
    // Without the top-level domain alone.
    const parents = labels.slice(1, -1).map((_, index) => labels.slice(index + 1).join('.'));
    return parents.some((parent) => this.#hosts.get(parent));
  }
}
