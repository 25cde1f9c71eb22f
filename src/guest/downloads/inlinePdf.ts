/**
 * The engine shows a PDF instead of downloading it, so an agent that opens one would have no file.
 * It is fetched again as a download, which the gate saves into the agent's folder unasked.
 */
import type { OnHeadersReceivedListenerDetails, Session, WebContents } from 'electron';
import { atMostIn } from '../../util/perSecond.ts';
import { configuredWebviewOf } from '../configuredGuests.ts';
import { GuestParts } from '../guestParts.ts';
import { resolveOpenerWebContents } from '../popups/popupDownloads.ts';
import { downloadForPage, Errand } from '../session/requestsForPages.ts';
import { addGuestResponseHeaderStep } from '../session/responseHeaders.ts';
import { findAskingOrigin } from '../urls/hostClasses.ts';
import { validateWebviewNavigationUrl } from '../urls/navigationPolicy.ts';
import { extractHttpOrigin } from '../urls/webOrigins.ts';
import { getArmedGuestDownloadDirectory } from './agentMarks.ts';
import {
  type ArrivedDownload,
  type AwaitedDownload,
  dropAwaitedDownload,
  isAwaited,
} from './awaitedDownloads.ts';
import { downloadUrlSiteKey } from './downloadUrls.ts';

const PDF = 'application/pdf';
const INLINE_PDF_DEDUPE_TTL_MS = 60_000;
/** A page can lead from one PDF to the next without end. Further ones are the user's to approve. */
const MAX_UNASKED_PDFS = 5;
const UNASKED_WINDOW_MS = 60_000;

const mayComeUnasked = new GuestParts(() => atMostIn(UNASKED_WINDOW_MS, MAX_UNASKED_PDFS));

/** One PDF on its way into an agent's folder. */
export interface InFlightInlinePdfDownload extends AwaitedDownload {
  /** The folder when the PDF came; the guest may have lost it since. */
  capturedArmedDir: string;
  /** The guest whose folder it is: the one that shows the PDF, or its opener. */
  armedOwnerWcId: number;
  /** Whether the user must agree to it. */
  needsApproval: boolean;
  /** A download has taken it up. */
  isConsumed: boolean;
  timer: NodeJS.Timeout;
}

/** One for each guest and address at a time. */
const inFlightInlinePdfDownloads = new Set<InFlightInlinePdfDownload>();

export function refetchInlinePdfs(session: Session): void {
  addGuestResponseHeaderStep(session, {
    notice(response) {
      const guest = response.webContents;
      if (guest && !guest.isDestroyed() && isInlinePdf(response)) refetch(session, guest, response);
    },
  });
}

/** Whether the second answer is what the first one was: the server may have changed its mind. */
export const isStillPdf = (
  pdf: InFlightInlinePdfDownload,
  { item, urls }: ArrivedDownload,
): boolean =>
  item.getMimeType().toLowerCase() === PDF && [...urls].every((url) => isOnSiteOf(pdf, url));

/** The PDF that the download brings, if it is one. Each serves one download. */
export function consumeInFlightInlinePdfArmedDir(
  arrived: ArrivedDownload,
): InFlightInlinePdfDownload | undefined {
  for (const pdf of inFlightInlinePdfDownloads) {
    if (pdf.isConsumed || !isAwaited(pdf, arrived)) continue;
    pdf.isConsumed = true;
    return pdf;
  }
  return undefined;
}

/** From now on the same PDF may be fetched again. */
export function clearInlinePdfDedupeForItem(pdf: InFlightInlinePdfDownload): void {
  clearTimeout(pdf.timer);
  inFlightInlinePdfDownloads.delete(pdf);
}

/** The guest is gone: whatever was still to be fetched for it is dropped. */
export function clearInlinePdfDedupeForOwner(guestId: number): void {
  for (const pdf of inFlightInlinePdfDownloads) if (pdf.guestWcId === guestId) drop(pdf);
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

function refetch(
  guestSession: Session,
  guest: WebContents,
  { url, referrer }: OnHeadersReceivedListenerDetails,
): void {
  const opener = resolveOpenerWebContents(guest);
  const armed = findArmedDir(guest, opener);
  if (!armed) return;
  const origin = originToJudgeBy(referrer, guest, opener);
  if (!validateWebviewNavigationUrl(url, origin).allowed) return;
  const guestWcId = guest.id;
  const known = [...inFlightInlinePdfDownloads];
  if (known.some((pdf) => pdf.guestWcId === guestWcId && pdf.url === url)) return;
  const pdf: InFlightInlinePdfDownload = {
    ...{ guestSession, guestWcId, url, ...armed, isConsumed: false },
    needsApproval: !mayComeUnasked.of(opener ?? guest)(),
    timer: setTimeout(() => drop(pdf), INLINE_PDF_DEDUPE_TTL_MS).unref(),
  };
  inFlightInlinePdfDownloads.add(pdf);
  // Not while the engine waits for the answer about this response.
  setImmediate(() => {
    if (guest.isDestroyed()) return;
    downloadForPage(guest, new Errand(url, (next) => isOnSiteOf(pdf, next)));
  });
}

const isOnSiteOf = (pdf: InFlightInlinePdfDownload, url: string) =>
  downloadUrlSiteKey(url) === downloadUrlSiteKey(pdf.url);

function findArmedDir(...pages: (WebContents | undefined)[]) {
  for (const page of pages) {
    if (!page) continue;
    const capturedArmedDir =
      getArmedGuestDownloadDirectory(page.id) ??
      // Gone once it was looked at, so the opener is only asked when the guest has none.
      configuredWebviewOf(page)?.navigation.takeInFlightArmedDir();
    if (capturedArmedDir !== undefined) return { capturedArmedDir, armedOwnerWcId: page.id };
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

function drop(pdf: InFlightInlinePdfDownload): void {
  clearInlinePdfDedupeForItem(pdf);
  // Late, it would be taken for the user's own. What the guest itself downloads is another matter.
  if (!pdf.isConsumed) dropAwaitedDownload({ ...pdf, guestWcId: 0 });
}
