import { atMostIn } from './rateLimits.ts';

const MAX_REPORTS_PER_MINUTE = 20;
/** Characters logged of each error: enough for any stack, too few for a page's whole text in a message. */
const MAX_REPORT_CHARS = 4_000;

const mayReport = atMostIn(60_000, MAX_REPORTS_PER_MINUTE);

/**
 * Logs an error that the code catches without having foreseen it, such as a mistake of our own.
 * Planned refusals, and errors that a closed page or a lost connection explains, don't belong here.
 */
export function unexpected(error: unknown): void {
  if (!mayReport()) return;
  const text = error instanceof Error ? (error.stack ?? error.message) : String(error);
  console.error(`[Unexpected] ${text.slice(0, MAX_REPORT_CHARS)}`);
}
