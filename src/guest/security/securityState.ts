/**
 * Tracks how safe the connection of each guest's page is. The debugger's network events report responses, the page's
 * own events report documents, and either may come first.
 */
import type { Protocol } from 'devtools-protocol';
import type { Certificate, WebContents } from 'electron';
import { ERR_ABORTED } from '../../util/netErrors.ts';
import { GuestParts } from '../guestParts.ts';
import { CDP_NETWORK_ENABLE_PARAMS, ensureGuestDebuggerAttached } from '../sharedDebugger.ts';
import { cutForHubPage } from '../textLimits.ts';
import { CertificateExceptions, directHttpsHost } from './certificateExceptions.ts';
import {
  applyBypassedHostOverride,
  applyMixedContent,
  documentKey,
  fallbackSecurityDetailsForNavigation,
  isOverPlainHttp,
  normalizeTlsNetError,
  securityDetailsFromCdpResponse,
  securityDetailsFromCertificateError,
  type WebviewSecurityDetails,
  webOriginOf,
} from './levels.ts';
import { NewestEntries } from './newestEntries.ts';

export const WEBVIEW_SECURITY_STATE_CHANNEL = 'webview:security-state-changed';

/** Responses that are remembered for a guest until their documents have loaded. */
const MAX_PENDING_DOCUMENT_RESPONSES = 8;

export interface WebviewSecurityState extends WebviewSecurityDetails {
  webContentsId: number;
  /** Number of the state, counted over all guests, by which the Hub page recognises a late answer as outdated. */
  seq: number;
  /** The document's address. Empty before the first document. */
  url: string;
}

interface SecurityTrackingOptions {
  /** The guest that has opened this one, if this is a popup. */
  opener?: WebContents;
  onChange(state: WebviewSecurityState): void;
}

const trackedGuests = new GuestParts(
  (guest, options: SecurityTrackingOptions) => new GuestSecurity(guest, options),
);
let lastSeq = 0;

/** Tracks a guest until its end. Only the first call for each guest counts. */
export function trackGuestSecurityState(
  guest: WebContents,
  options: SecurityTrackingOptions,
): void {
  if (!guest.isDestroyed()) trackedGuests.of(guest, options);
}

export const findGuestSecurity = (guest: WebContents) => trackedGuests.find(guest);

export class GuestSecurity {
  state: WebviewSecurityState;
  readonly #guest: WebContents;
  readonly #options: SecurityTrackingOptions;
  readonly #exceptions: CertificateExceptions;
  /** Unknown until the debugger has answered. */
  #mainFrameId: string | undefined;
  /** Address of the last document, or of the last load that failed. */
  #committedUrl = '';
  /** Details of documents' responses by address, as a response may come before its document. */
  readonly #responses = new NewestEntries<WebviewSecurityDetails>(MAX_PENDING_DOCUMENT_RESPONSES);
  #refused: { url: string; details: WebviewSecurityDetails } | undefined;
  #mixedContent: WebviewSecurityDetails['mixedContent'];
  /** Whether network events are enabled. They aren't after a detach, though another module may have attached again. */
  #isTracking = false;

  constructor(guest: WebContents, options: SecurityTrackingOptions) {
    this.#guest = guest;
    this.#options = options;
    const opener = options.opener && trackedGuests.find(options.opener);
    this.#exceptions = new CertificateExceptions(guest, opener ? opener.#exceptions : undefined);
    this.state = { webContentsId: guest.id, seq: ++lastSeq, url: '', level: 'neutral' };
    this.#enableNetworkTracking();
    this.#listen();
  }

  dispose(): void {
    this.#exceptions.dispose();
  }

  /** Lets the refused certificate of the guest's own host pass, from the next load on. False if that isn't possible. */
  allowCertificate(url: string): boolean {
    const host = directHttpsHost(url);
    const ownHost = directHttpsHost(this.state.url) ?? directHttpsHost(this.#guest.getURL());
    if (!host || (ownHost && ownHost !== host)) return false;
    return this.#exceptions.allow(host);
  }

  hasExceptionFor(url: string): boolean {
    return this.#exceptions.detailsFor(url) !== undefined;
  }

  /** Clears all that an origin has stored in the session. False unless it is the guest's own. */
  async clearSiteData(origin: string): Promise<boolean> {
    const ownOrigin = webOriginOf(this.state.url) ?? webOriginOf(this.#guest.getURL());
    if (ownOrigin?.origin !== origin) return false;
    try {
      await this.#guest.session.clearStorageData({ origin });
      return true;
    } catch {
      return false;
    }
  }

  #listen(): void {
    const guest = this.#guest;
    guest.debugger.on('message', (_event, method, params) => {
      if (method === 'Network.responseReceived') this.#onResponse(params);
      else if (method === 'Fetch.requestPaused') this.#exceptions.onRequestPaused(params);
    });
    guest.debugger.on('detach', () => this.#onDetached());
    guest.on('certificate-error', (event, url, error, certificate, answer, isMainFrame) => {
      if (!this.#acceptsCertificate(url, error, certificate, isMainFrame)) return;
      event.preventDefault();
      answer(true);
    });
    guest.on('did-start-navigation', () => this.#enableNetworkTracking());
    guest.on('did-navigate', (_event, url) => this.#onDocumentCommit(url));
    guest.on('did-navigate-in-page', (_event, url, isMainFrame) => {
      if (!isMainFrame) return;
      this.#committedUrl = url;
      this.#publish(url, this.state);
    });
    guest.on('did-fail-load', (_event, code, description, url, isMainFrame) => {
      if (isMainFrame && code !== ERR_ABORTED) this.#onLoadFailure(description, url);
    });
  }

  #enableNetworkTracking(): void {
    const { debugger: connection } = this.#guest;
    if (this.#isTracking || !ensureGuestDebuggerAttached(connection)) return;
    this.#isTracking = true;
    // These commands fail only if the guest or the debugger session ends.
    connection.sendCommand('Network.enable', CDP_NETWORK_ENABLE_PARAMS).catch(() => {});
    this.#exceptions.holdRequests();
    connection.sendCommand('Page.getFrameTree').then(
      ({ frameTree }: Protocol.Page.GetFrameTreeResponse) => {
        this.#mainFrameId = frameTree.frame.id;
      },
      () => {},
    );
  }

  #onDetached(): void {
    this.#isTracking = false;
    this.#exceptions.onDetached();
    this.#responses.clear();
    this.#mixedContent = undefined;
    if (!this.#guest.isDestroyed() && this.#committedUrl) {
      this.#publish(this.#committedUrl, { level: 'neutral' });
    }
  }

  #onResponse({ type, frameId, response }: Protocol.Network.ResponseReceivedEvent): void {
    this.#exceptions.noteResponse(response);
    const isMainFrame = !this.#mainFrameId || frameId === this.#mainFrameId;
    if (type !== 'Document' || !isMainFrame) return this.#noteMixedContent(type, response.url);
    const key = documentKey(response.url);
    const details = this.#withException(response.url, securityDetailsFromCdpResponse(response));
    this.#responses.set(key, details);
    if (this.#committedUrl && documentKey(this.#committedUrl) === key) {
      this.#publish(this.#committedUrl, applyMixedContent(details, this.#mixedContent));
    }
  }

  #noteMixedContent(type: Protocol.Network.ResourceType, url: string): void {
    if (webOriginOf(this.#committedUrl)?.protocol !== 'https:' || !isOverPlainHttp(url)) return;
    const kind = type === 'Image' || type === 'Media' ? 'passive' : 'active';
    if (this.#mixedContent === 'active' || this.#mixedContent === kind) return;
    this.#mixedContent = kind;
    this.#publish(this.#committedUrl, applyMixedContent(this.state, kind));
  }

  #acceptsCertificate(
    url: string,
    error: string,
    certificate: Certificate,
    isMainFrame: boolean,
  ): boolean {
    const details = securityDetailsFromCertificateError(error, certificate);
    const fingerprint = certificate.fingerprint.trim();
    const isAccepted = this.#exceptions.accepts(url, { fingerprint, details }, isMainFrame);
    if (!isMainFrame) return isAccepted;
    if (isAccepted) this.#responses.set(documentKey(url), details);
    else this.#refused = { url, details };
    return isAccepted;
  }

  #onDocumentCommit(url: string): void {
    const known = this.#responses.get(documentKey(url));
    const fallback = fallbackSecurityDetailsForNavigation(url, this.state);
    this.#committedUrl = url;
    this.#mixedContent = undefined;
    this.#refused = undefined;
    // The engine calls every blob neutral, even one that a secure page has made.
    const isMadeBySecurePage =
      known?.level === 'neutral' && fallback.level === 'secure' && /^blob:https:/i.test(url);
    const details = known && !isMadeBySecurePage ? known : fallback;
    this.#publish(url, this.#withException(url, details));
  }

  #onLoadFailure(description: string, url: string): void {
    const refused = this.#refused;
    this.#committedUrl = url;
    this.#mixedContent = undefined;
    this.#refused = undefined;
    if (refused && documentKey(refused.url) === documentKey(url)) {
      return this.#publish(url, refused.details);
    }
    const certificateError = normalizeTlsNetError(description);
    const details = certificateError && ({ level: 'dangerous', certificateError } as const);
    this.#publish(url, details || { level: 'neutral' });
  }

  #withException(url: string, details: WebviewSecurityDetails): WebviewSecurityDetails {
    return applyBypassedHostOverride(details, this.#exceptions.detailsFor(url));
  }

  #publish(url: string, details: WebviewSecurityDetails): void {
    const { webContentsId } = this.state;
    this.state = { ...details, webContentsId, seq: ++lastSeq, url: cutForHubPage(url) };
    this.#options.onChange(this.state);
  }
}
