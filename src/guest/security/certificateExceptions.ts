/**
 * Certificates that the engine refuses and the user has let pass, each for one host in one guest while that lives.
 * Other guests of the session must not use the connections that the guest opens, so their requests to the host
 * fail.
 */
import type { Protocol } from 'devtools-protocol';
import type { Debugger, Session, WebContents } from 'electron';
import { isProtectedIdentityProviderOriginUrl } from '../files/protectedSignIns.ts';
import { HstsHosts } from './hstsHosts.ts';
import { type WebviewSecurityDetails, webOriginOf } from './levels.ts';
import { NewestEntries } from './newestEntries.ts';

/** Refused certificates that are remembered for each guest, in case its user lets one pass. */
const MAX_REMEMBERED_REJECTED_CERTS = 16;

/** Certificate errors that the user may let pass. All others are final. */
const OVERRIDABLE_CERTIFICATE_ERRORS: ReadonlySet<string> = new Set([
  'ERR_CERT_AUTHORITY_INVALID',
  'ERR_CERT_COMMON_NAME_INVALID',
  'ERR_CERT_DATE_INVALID',
  'ERR_CERT_WEAK_SIGNATURE_ALGORITHM',
  'ERR_CERT_WEAK_KEY',
  'ERR_CERT_NAME_CONSTRAINT_VIOLATION',
  'ERR_CERT_SYMANTEC_LEGACY',
]);

interface RefusedCertificate {
  /** Empty if the engine gives none. The user then can't let the certificate pass. */
  fingerprint: string;
  /** What the Hub page shows about the certificate, including its error. */
  details: WebviewSecurityDetails;
}

/** What the guests of one session share. */
interface SessionCertificates {
  guests: Set<CertificateExceptions>;
  hstsHosts: HstsHosts;
}
const sessions = new WeakMap<Session, SessionCertificates>();

/** Certificate exceptions of one guest, by host with its port unless that is the default one. */
export class CertificateExceptions {
  readonly #connection: Debugger;
  readonly #session: SessionCertificates;
  readonly #rejected = new NewestEntries<RefusedCertificate>(MAX_REMEMBERED_REJECTED_CERTS);
  readonly #allowed: Map<string, RefusedCertificate>;
  /** Hosts, joined by commas, to which this guest's requests are paused now. */
  #heldHosts = '';

  /** A popup shares the exceptions of its opener. */
  constructor(
    { session, debugger: connection }: Pick<WebContents, 'session' | 'debugger'>,
    opener?: CertificateExceptions,
  ) {
    this.#allowed = opener ? opener.#allowed : new Map();
    this.#connection = connection;
    this.#session = sessions.get(session) ?? { guests: new Set(), hstsHosts: new HstsHosts() };
    sessions.set(session, this.#session);
    this.#session.guests.add(this);
  }

  /** Lets the session's other guests use again the hosts for which this one alone had an exception. */
  dispose(): void {
    this.#session.guests.delete(this);
    for (const guest of this.#session.guests) guest.holdRequests();
  }

  noteResponse(response: Protocol.Network.Response): void {
    this.#session.hstsHosts.record(response);
  }

  /** Whether the engine is to accept the certificate. If it is refused for a document, `allow` can let it pass. */
  accepts(url: string, certificate: RefusedCertificate, isMainFrame: boolean): boolean {
    const host = directHttpsHost(url);
    if (!host) return false;
    if (isMainFrame) this.#rejected.set(host, certificate);
    const allowed = this.#allowed.get(host);
    if (allowed?.fingerprint !== certificate.fingerprint) return false;
    if (!this.#mayBePassed(host, certificate)) return false;
    this.#allowed.set(host, certificate);
    return true;
  }

  /** Lets the host's last refused certificate pass, from the next load on. False if it can't be let pass. */
  allow(host: string): boolean {
    const certificate = this.#rejected.get(host);
    if (!certificate?.fingerprint || !this.#mayBePassed(host, certificate)) return false;
    this.#allowed.set(host, certificate);
    for (const guest of this.#session.guests) guest.holdRequests();
    return true;
  }

  /** The certificate details of the document's host, if a guest of the session has an exception for it. */
  detailsFor(url: string): WebviewSecurityDetails | undefined {
    const { protocol, host = '' } = webOriginOf(url) ?? {};
    if (protocol !== 'https:') return undefined;
    const exceptions = [this, ...this.#session.guests].map((guest) => guest.#allowed.get(host));
    return exceptions.find(Boolean)?.details;
  }

  /** Pauses this guest's requests to hosts for which only other guests have an exception. */
  holdRequests(): void {
    if (!this.#connection.isAttached()) return;
    const hosts = this.#hostsOfOthers();
    if (hosts.join() === this.#heldHosts) return;
    this.#heldHosts = hosts.join();
    const patterns = hosts.map((host) => ({
      urlPattern: `https://${host}/*`,
      requestStage: 'Request',
    }));
    if (hosts.length > 0) this.#send('Fetch.enable', { patterns });
    else this.#send('Fetch.disable');
  }

  /** Called when the debugger has detached, which ends the pausing of requests. */
  onDetached(): void {
    this.#heldHosts = '';
  }

  onRequestPaused({ requestId, request }: Protocol.Fetch.RequestPausedEvent): void {
    const isHeld = this.#hostsOfOthers().includes(directHttpsHost(request.url) ?? '');
    if (isHeld) this.#send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
    else this.#send('Fetch.continueRequest', { requestId });
  }

  #hostsOfOthers(): string[] {
    const hosts = [...this.#session.guests].flatMap((guest) => [...guest.#allowed.keys()]);
    return [...new Set(hosts)].filter((host) => !this.#allowed.has(host)).sort();
  }

  #mayBePassed(host: string, { details }: RefusedCertificate): boolean {
    const error =
      details.certificateError
        ?.trim()
        .replace(/^net::/i, '')
        .toUpperCase() ?? '';
    const url = `https://${host}/`;
    return (
      OVERRIDABLE_CERTIFICATE_ERRORS.has(error) &&
      !this.#session.hstsHosts.includes(new URL(url).hostname) &&
      !isProtectedIdentityProviderOriginUrl(url)
    );
  }

  #send(method: string, params?: object): void {
    // The guest may be going away.
    this.#connection.sendCommand(method, params).catch(() => {});
  }
}

/** The host, with its port, of an https address. Undefined for a `blob:` that an https page has made. */
export function directHttpsHost(url: string): string | undefined {
  const { protocol, host } = URL.parse(url) ?? {};
  return protocol === 'https:' ? host : undefined;
}
