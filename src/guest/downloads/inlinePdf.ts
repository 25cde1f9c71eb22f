/**
 * The engine shows a PDF instead of downloading it, so an agent that opens one would have no file.
 * It is fetched again as a download, which the gate saves into the agent's folder unasked.
 */
import type { OnHeadersReceivedListenerDetails, Session, WebContents } from 'electron';
import { atMostIn } from '../../util/perSecond.ts';
import { configuredWebviewOf } from '../configuredGuests.ts';
import { GuestParts } from '../guestParts.ts';
import { resolveOpenerWebContents } from '../popups/popupDownloads.ts';
import { addGuestResponseHeaderStep } from '../session/responseHeaders.ts';
import { findAskingOrigin } from '../urls/hostClasses.ts';
import { validateWebviewNavigationUrl } from '../urls/navigationPolicy.ts';
import { extractHttpOrigin } from '../urls/webOrigins.ts';
import { getArmedGuestDownloadDirectory } from './agentMarks.ts';
import { Refetch } from './refetches.ts';

export const PDF = 'application/pdf';
const INLINE_PDF_DEDUPE_TTL_MS = 60_000;
/** A page can lead from one PDF to the next without end. Further ones are the user's to approve. */
const MAX_UNASKED_PDFS = 5;
const UNASKED_WINDOW_MS = 60_000;
const MAX_UNDER_WAY = 100;

const mayComeUnasked = new GuestParts(() => atMostIn(UNASKED_WINDOW_MS, MAX_UNASKED_PDFS));
/** Addresses of those that a guest shows and fetches: each once at a time. */
const underWay = new GuestParts(() => new Set<string>());

export function refetchInlinePdfs(session: Session): void {
  addGuestResponseHeaderStep(session, {
    notice(response) {
      const guest = response.webContents;
      if (guest && !guest.isDestroyed() && isInlinePdf(response)) refetch(guest, response);
    },
  });
}

function isInlinePdf(response: OnHeadersReceivedListenerDetails): boolean {
  const { resourceType, method, statusCode, url, responseHeaders = {} } = response;
  return (
    resourceType === 'mainFrame' &&
    method === 'GET' &&
    statusCode >= 200 &&
    statusCode <= 299 &&
    /^https?:/i.test(url) &&
    firstValue(responseHeaders, 'content-type') === PDF &&
    firstValue(responseHeaders, 'content-disposition') !== 'attachment'
  );
}

/** Without parameters. */
function firstValue(headers: Record<string, string[]>, name: string): string | undefined {
  const key = Object.keys(headers).find((key) => key.toLowerCase() === name);
  return headers[key ?? '']?.[0]?.split(';', 1)[0]?.trim().toLowerCase();
}

function refetch(guest: WebContents, { url, referrer }: OnHeadersReceivedListenerDetails): void {
  const opener = resolveOpenerWebContents(guest);
  const armed = findArmed(guest, opener);
  if (!armed) return;
  const origin = originToJudgeBy(referrer, guest, opener);
  if (!validateWebviewNavigationUrl(url, origin).allowed) return;
  const urls = underWay.of(guest);
  if (urls.has(url) || urls.size >= MAX_UNDER_WAY) return;
  urls.add(url);
  const needsApproval = !mayComeUnasked.of(opener ?? guest)();
  const onEnd = () => {
    clearTimeout(timer);
    urls.delete(url);
    pdf.giveUp(false);
  };
  const purpose = { is: 'shown PDF', ...armed, needsApproval, onEnd } as const;
  const pdf = new Refetch({ guest, url, knownUrls: [url] }, purpose);
  const timer = setTimeout(onEnd, INLINE_PDF_DEDUPE_TTL_MS).unref();
  // Not while the engine waits for the answer about this response.
  setImmediate(() => {
    if (!guest.isDestroyed()) pdf.begin().catch(onEnd);
  });
}

/** The agent's folder, and whose it is. */
function findArmed(...pages: (WebContents | undefined)[]) {
  for (const owner of pages) {
    if (!owner) continue;
    const folder =
      getArmedGuestDownloadDirectory(owner.id) ??
      // Gone once it was looked at, so the opener is only asked when the guest has none.
      configuredWebviewOf(owner)?.navigation.takeInFlightArmedDir();
    if (folder !== undefined) return { folder, owner };
  }
  return undefined;
}

/** Whose wish the PDF counts as. */
function originToJudgeBy(
  referrer: string,
  guest: WebContents,
  opener: WebContents | undefined,
): string | undefined {
  const showing =
    extractHttpOrigin(guest.getURL()) ??
    (opener
      ? extractHttpOrigin(opener.getURL())
      : configuredWebviewOf(guest)?.navigation.initialUncommittedOrigin);
  return findAskingOrigin(extractHttpOrigin(referrer), showing);
}
