/** Judges how safe a document's connection is, from what the engine reports of it. */
import type { Protocol } from 'devtools-protocol';
import type { Certificate } from 'electron';
import { isTrustworthyLoopbackHost } from '../urls/hostClasses.ts';
import { webUrl } from '../urls/webOrigins.ts';

export type SecurityLevel = 'secure' | 'insecure' | 'dangerous' | 'neutral';

export interface WebviewSecurityCertificate {
  subjectName: string;
  issuer: string;
  /** 0 if unknown. */
  validFromMs: number;
  validToMs: number;
  protocol?: string;
}

export interface WebviewSecurityDetails {
  level: SecurityLevel;
  certificate?: WebviewSecurityCertificate;
  /** As the engine writes it, with "net::". */
  certificateError?: string;
  /** What a secure document has loaded without encryption: pictures, or what can act in it. */
  mixedContent?: 'passive' | 'active';
}

const CDP_SECURITY_LEVELS: Record<string, SecurityLevel> = {
  secure: 'secure',
  insecure: 'insecure',
  'insecure-broken': 'dangerous',
};

export function securityDetailsFromCdpResponse({
  url,
  securityState,
  securityDetails,
}: Protocol.Network.Response): WebviewSecurityDetails {
  const plainLevel = plainHttpLevel(url);
  if (plainLevel) return { level: plainLevel };
  const level = CDP_SECURITY_LEVELS[securityState ?? ''] ?? 'neutral';
  // The response came from a cache or a service worker, so its certificate is unknown.
  if (!securityDetails) return { level: level === 'secure' ? 'neutral' : level };
  const { subjectName, issuer, validFrom, validTo, protocol } = securityDetails;
  const validity = { validFromMs: validFrom * 1000, validToMs: validTo * 1000 };
  const certificate = { subjectName, issuer, ...validity, ...(protocol && { protocol }) };
  return { level, certificate };
}

export const securityDetailsFromCertificateError = (
  certificateError: string,
  { subjectName, issuerName, validStart, validExpiry }: Certificate,
): WebviewSecurityDetails => ({
  level: 'dangerous',
  certificateError,
  certificate: {
    subjectName,
    issuer: issuerName,
    validFromMs: validStart * 1000,
    validToMs: validExpiry * 1000,
  },
});

/** How safe a document is that was loaded without a response, such as a `blob:`. */
export function fallbackSecurityDetailsForNavigation(
  url: string,
  previous: WebviewSecurityDetails & { url: string },
): WebviewSecurityDetails {
  const scheme = URL.parse(url)?.protocol;
  const origin = webOriginOf(url);
  if (scheme === 'data:' || (scheme === 'blob:' && !origin)) return { level: 'insecure' };
  const plainLevel = plainHttpLevel(url);
  if (plainLevel) return { level: plainLevel };
  const { level, certificate, certificateError, mixedContent } = previous;
  // A blob is as safe as the page that has made it.
  const isMadeBySecurePage =
    scheme === 'blob:' &&
    origin?.href === webOriginOf(previous.url)?.href &&
    level === 'secure' &&
    !certificateError &&
    !mixedContent;
  if (!isMadeBySecurePage) return { level: 'neutral' };
  return { level, ...(certificate && { certificate }) };
}

/** Keeps a page "dangerous" whose certificate the user let pass: the engine may no longer report the error. */
export function applyBypassedHostOverride(
  details: WebviewSecurityDetails,
  bypassed: WebviewSecurityDetails | undefined,
): WebviewSecurityDetails {
  if (!bypassed) return details;
  const certificate = details.certificate ?? bypassed.certificate;
  if (bypassed.certificate && !isSameCertificate(certificate, bypassed.certificate)) return details;
  return {
    ...details,
    level: 'dangerous',
    certificateError:
      bypassed.certificateError ?? details.certificateError ?? 'net::ERR_CERT_INVALID',
    ...(certificate && { certificate }),
  };
}

export function applyMixedContent(
  { mixedContent: _, ...details }: WebviewSecurityDetails,
  mixedContent: WebviewSecurityDetails['mixedContent'],
): WebviewSecurityDetails {
  if (!mixedContent) return details;
  const isDangerous = mixedContent === 'active' || details.level === 'dangerous';
  return { ...details, level: isDangerous ? 'dangerous' : 'insecure', mixedContent };
}

/** The error's name with "net::", if a load failed because of TLS or a certificate. */
export function normalizeTlsNetError(description: string): string | undefined {
  const [, name] = /^(?:net::)?(ERR_(?:CERT|SSL|BAD_SSL)_.*)$/i.exec(description.trim()) ?? [];
  return name && `net::${name}`;
}

/** The address without its fragment: the engine reports documents with it, and responses without. */
export const documentKey = (url: string): string => url.replace(/#.*/s, '');

/** The origin of an http or https address or, for a `blob:`, of the page that has made it. */
export const webOriginOf = (url: string): URL | undefined => webUrl(URL.parse(url)?.origin);

/** Whether the address is loaded without encryption from another machine. */
export const isOverPlainHttp = (url: string): boolean => plainHttpLevel(url) === 'insecure';

function plainHttpLevel(url: string): SecurityLevel | undefined {
  const origin = webOriginOf(url);
  if (origin?.protocol !== 'http:') return undefined;
  return isTrustworthyLoopbackHost(origin.hostname) ? 'neutral' : 'insecure';
}

const isSameCertificate = (
  one: WebviewSecurityCertificate | undefined,
  other: WebviewSecurityCertificate,
) =>
  one?.subjectName === other.subjectName &&
  one.issuer === other.issuer &&
  one.validFromMs === other.validFromMs &&
  one.validToMs === other.validToMs;
