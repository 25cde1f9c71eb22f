/**
 * Certificates that the user let pass although the engine refuses them: each for one host, in one
 * guest, while that lives. Other guests of the session must not use the connections that it opens, so
 * their requests to the host fail.
 */
import type { Protocol } from 'devtools-protocol';
import type { Debugger, Session, WebContents } from 'electron';
import { isProtectedIdentityProviderOriginUrl } from '../files/protectedSignIns.ts';
import { HstsHosts } from './hstsHosts.ts';
import { type WebviewSecurityDetails, webOriginOf } from './levels.ts';
import { NewestEntries } from './newestEntries.ts';

const MAX_REMEMBERED_REJECTED_CERTS = 16;

/** All other errors are final. */
const OVERRIDABLE_CERTIFICATE_ERRORS: ReadonlySet<string> = new Set([
  'ERR_CERT_AUTHORITY_INVALID',
  'ERR_CERT_COMMON_NAME_INVALID',
  'ERR_CERT_DATE_INVALID',
  'ERR_CERT_WEAK_SIGNATURE_ALGORITHM',
  'ERR_CERT_WEAK_KEY',
  'ERR_CERT_NAME_CONSTRAINT_VIOLATION',
  'ERR_CERT_SYMANTEC_LEGACY',
]);

export interface RefusedCertificate {
  /** Empty when the engine tells none: then nobody can let it pass. */
  fingerprint: string;
  /** With the error. */
  details: WebviewSecurityDetails;
}

/** What the guests of one session have in common. */
interface SessionCertificates {
  guests: Set<CertificateExceptions>;
  hstsHosts: HstsHosts;
}
const sessions = new WeakMap<Session, SessionCertificates>();

/** The exceptions of one guest. Hosts stand with their port, if it isn't the usual one. */
export class CertificateExceptions {
  readonly #connection: Debugger;
  readonly #session: SessionCertificates;
  readonly #rejected = new NewestEntries<RefusedCertificate>(MAX_REMEMBERED_REJECTED_CERTS);
  readonly #allowed: Map<string, RefusedCertificate>;
  /** Hosts of others whose requests are held for judgement now. */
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

  /** The guest is gone: what it alone could use is open to the others again. */
  dispose(): void {
    this.#session.guests.delete(this);
    for (const guest of this.#session.guests) guest.holdRequests();
  }

  noteResponse(response: Protocol.Network.Response): void {
    this.#session.hstsHosts.record(response);
  }

  /** Whether the engine is to accept after all. What it refuses for a document may be allowed next. */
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

  /** Lets the certificate pass that was refused last. It counts from the next load on. */
  allow(host: string): boolean {
    const certificate = this.#rejected.get(host);
    if (!certificate?.fingerprint || !this.#mayBePassed(host, certificate)) return false;
    this.#allowed.set(host, certificate);
    for (const guest of this.#session.guests) guest.holdRequests();
    return true;
  }

  /** What is wrong with the document's host, if any guest of the session has an exception for it. */
  detailsFor(url: string): WebviewSecurityDetails | undefined {
    const { protocol, host = '' } = webOriginOf(url) ?? {};
    if (protocol !== 'https:') return undefined;
    const exceptions = [this, ...this.#session.guests].map((guest) => guest.#allowed.get(host));
    return exceptions.find(Boolean)?.details;
  }

  /** Holds this guest's requests to hosts for which only others have an exception. */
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

  /** The connection forgot what it was told to hold. */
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

/** Of a secure page itself, not of one that it made. */
export function directHttpsHost(url: string): string | undefined {
  const { protocol, host } = URL.parse(url) ?? {};
  return protocol === 'https:' ? host : undefined;
}
