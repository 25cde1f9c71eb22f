/**
 * The engine shows a PDF instead of downloading it, so an agent that opens one would have no file. The PDF is
 * therefore downloaded as well, into the agent's folder and without asking the user.
 */
import type { OnHeadersReceivedListenerDetails, Session, WebContents } from 'electron';
import { atMostIn } from '../../util/rateLimits.ts';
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
/** PDFs a minute that a guest saves without asking the user: a page could lead from one to the next without end. */
const MAX_UNASKED_PDFS = 5;
const UNASKED_PERIOD_MS = 60_000;
/** PDFs that a guest may download at the same time. */
const MAX_CONCURRENT_PDFS = 100;

const maySaveUnasked = new GuestParts(() => atMostIn(UNASKED_PERIOD_MS, MAX_UNASKED_PDFS));
/** Addresses of the PDFs that each guest is downloading, so that none is downloaded twice at once. */
const downloadingPdfs = new GuestParts(() => new Set<string>());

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

/** The header's first value, without parameters. */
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
  const urls = downloadingPdfs.of(guest);
  if (urls.has(url) || urls.size >= MAX_CONCURRENT_PDFS) return;
  urls.add(url);
  const needsApproval = !maySaveUnasked.of(opener ?? guest)();
  const onEnd = () => {
    clearTimeout(timer);
    urls.delete(url);
    pdf.giveUp(false);
  };
  const purpose = { is: 'shown PDF', ...armed, needsApproval, onEnd } as const;
  const pdf = new Refetch({ guest, url, knownUrls: [url] }, purpose);
  const timer = setTimeout(onEnd, INLINE_PDF_DEDUPE_TTL_MS).unref();
  // Later, since the engine still waits for the answer about this response.
  setImmediate(() => {
    if (!guest.isDestroyed()) pdf.begin().catch(onEnd);
  });
}

/** The agent's download folder, and the guest that it is set for. */
function findArmed(...pages: (WebContents | undefined)[]) {
  for (const owner of pages) {
    if (!owner) continue;
    const folder =
      getArmedGuestDownloadDirectory(owner.id) ??
      // Reading this folder uses it up, so the opener is asked only if the guest has none.
      configuredWebviewOf(owner)?.navigation.takeInFlightArmedDir();
    if (folder !== undefined) return { folder, owner };
  }
  return undefined;
}

/** The origin whose rights the PDF's download has. */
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
