/** Decides which console messages of a tab's page reach the Hub page, and cuts them to length. */
import type { WcvConsoleMessage } from './messages.ts';

const MAX_WCV_CONSOLE_MESSAGE_LENGTH = 512;
const MAX_WCV_CONSOLE_SOURCE_ID_LENGTH = 256;
export const MAX_WCV_SELECTION_LENGTH = 65_536;
/** A script that the Hub page runs in the tab logs the user's selection with this prefix. */
const GUEST_SELECTION_CONSOLE_PREFIX = '__VMR_BROWSER_SELECTION__';

/** Sources of messages that aren't the page's: the engine, its developer tools and its extensions. */
const FOREIGN_SOURCE = /^(node:electron\/|devtools:\/\/|chrome-extension:)/;

const LEVELS = ['debug', 'info', 'warning', 'error'] as const;
const LEVEL_OF_NAME: Record<string, WcvConsoleMessage['level']> = {
  debug: 0,
  verbose: 0,
  warning: 2,
  warn: 2,
  error: 3,
};

interface ConsoleReport {
  message?: unknown;
  level?: unknown;
  lineNumber?: unknown;
  sourceId?: unknown;
}

/** The message for the Hub page; undefined if it isn't told of this one. */
export function normalizeWcvConsoleMessageEvent(
  report: ConsoleReport,
): WcvConsoleMessage | undefined {
  const text = textOf(report.message);
  const sourceId = textOf(report.sourceId);
  if (!text || FOREIGN_SOURCE.test(sourceId)) return undefined;
  const level = parseConsoleSeverity(report.level);
  const message = text.startsWith(GUEST_SELECTION_CONSOLE_PREFIX)
    ? wholeSelection(text)
    : level >= 2 && shorten(text);
  if (!message) return undefined;
  const line = wholeNumber(report.lineNumber);
  return {
    level,
    consoleLevel: LEVELS[level],
    message,
    line,
    lineNumber: line,
    sourceId: sourceId.slice(0, MAX_WCV_CONSOLE_SOURCE_ID_LENGTH),
  };
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
const wholeNumber = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) ? Math.max(0, Math.trunc(value)) : 0;

const wholeSelection = (text: string) => text.length <= MAX_WCV_SELECTION_LENGTH && text;

const shorten = (text: string) =>
  text.length <= MAX_WCV_CONSOLE_MESSAGE_LENGTH
    ? text
    : `${text.slice(0, MAX_WCV_CONSOLE_MESSAGE_LENGTH - 1)}…`;

export function parseConsoleSeverity(level: unknown): WcvConsoleMessage['level'] {
  if (typeof level === 'string') return LEVEL_OF_NAME[level.toLowerCase()] ?? 1;
  if (typeof level !== 'number' || !Number.isFinite(level)) return 1;
  if (level >= 3) return 3;
  if (level <= 0) return 0;
  return level === 2 ? 2 : 1;
}
