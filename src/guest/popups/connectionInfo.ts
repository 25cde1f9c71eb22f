/** Texts about how safe a popup's connection is. Without an address bar, its title and context menu show them. */
import { type BrowserWindow, Menu, type MenuItemConstructorOptions } from 'electron';
import { unexpected } from '../../util/unexpected.ts';
import { showBox } from '../../windows/showBox.ts';
import type { WebviewSecurityState } from '../security/securityState.ts';

type Level = WebviewSecurityState['level'];

/**
 * The Record type makes the compiler ask for a text for each level, so a level added to the
 * security state can't be forgotten here. An empty text means that the title carries no warning.
 */
const POPUP_TITLE_SECURITY_LABELS: Record<Level, string> = {
  secure: '',
  insecure: 'Not secure',
  dangerous: '⚠ Not secure',
  neutral: '',
};

const NOT_SECURE_SUMMARY = [
  'Your connection to this site is not secure',
  'You should not enter any sensitive information on this site (for example, passwords or credit cards), because it could be stolen by attackers.',
];
/**
 * The insecure and dangerous levels share one array, so code that adds lines must work on a copy.
 */
const SECURITY_LEVEL_SUMMARIES: Record<Level, string[]> = {
  secure: [
    'Connection is secure',
    'Your information (for example, passwords or credit card numbers) is private when it is sent to this site.',
  ],
  insecure: NOT_SECURE_SUMMARY,
  dangerous: NOT_SECURE_SUMMARY,
  neutral: ['Connection security information is not available for this page'],
};

type SecurityFacts = Omit<WebviewSecurityState, 'webContentsId' | 'seq'>;

/** What a popup shows until the first report about its connection. */
const UNKNOWN: SecurityFacts = { url: '', level: 'neutral' };

/** The warning in a popup's title. Empty if there is none, or if the state is about another site than the title. */
export function formatPopupSecurityLabel(state: SecurityFacts | undefined, url: string): string {
  const origin = originOf(url);
  // Addresses without an origin all give an empty string and would compare as equal, so the
  // title's origin must also be non-empty.
  return state && origin && originOf(state.url) === origin
    ? POPUP_TITLE_SECURITY_LABELS[state.level]
    : '';
}

export function formatConnectionInfo(state: SecurityFacts): { message: string; detail: string } {
  const { url, level, certificate, certificateError } = state;
  // Copied because the pushes below would otherwise lengthen the shared summary with each call.
  const lines = [...SECURITY_LEVEL_SUMMARIES[level]];
  if (certificate) {
    const { subjectName, issuer, validFromMs, validToMs, protocol } = certificate;
    // Having a certificate isn't enough to call it valid: at any level but secure the heading
    // stays neutral, and an error may follow it.
    lines.push('', level === 'secure' ? 'Certificate is valid' : 'Certificate details');
    if (certificateError) lines.push(`Error: ${certificateError}`);
    lines.push(`Issued to: ${subjectName}`, `Issued by: ${issuer}`);
    lines.push(`Valid from: ${formatDate(validFromMs)}`, `Valid until: ${formatDate(validToMs)}`);
    if (protocol) lines.push(`Protocol: ${protocol}`);
  }
  return { message: originOf(url) || url || 'This page', detail: lines.join('\n') };
}

export function attachPopupConnectionInfoMenu(
  window: BrowserWindow,
  getState: () => SecurityFacts | undefined,
): void {
  // The edit flags come with each event, so the menu is built anew each time to match the current
  // selection and clipboard.
  window.webContents.on('context-menu', (_event, { editFlags }) => {
    const items: MenuItemConstructorOptions[] = [
      { role: 'cut', enabled: editFlags.canCut },
      { role: 'copy', enabled: editFlags.canCopy },
      { role: 'paste', enabled: editFlags.canPaste },
      { role: 'selectAll', enabled: editFlags.canSelectAll },
      { type: 'separator' },
      { label: 'Connection info…', click: () => showConnectionInfo(window, getState() ?? UNKNOWN) },
    ];
    Menu.buildFromTemplate(items).popup({ window });
  });
}

function showConnectionInfo(window: BrowserWindow, state: SecurityFacts): void {
  // The menu can outlive its window, so the window may be gone by the time of the click.
  if (window.isDestroyed()) return;
  // Neutral counts as a warning too, so a popup without a report yet doesn't look confirmed.
  const type = state.level === 'secure' ? 'info' : 'warning';
  const { message, detail } = formatConnectionInfo(state);
  // The click handler can't wait for the box, so a failure is passed on here instead of becoming
  // an unhandled rejection.
  showBox(window, { type, title: 'Connection info', message, detail, buttons: ['OK'] }).catch(
    unexpected,
  );
}

const formatDate = (ms: number) => (ms > 0 ? new Date(ms).toLocaleString() : 'unknown');

/** Empty for pages without an origin of their own. */
function originOf(url: string): string {
  // URL.parse returns null for an address that it can't read, while an opaque origin, as of a
  // data: address, is the string "null". Both end up as an empty string.
  const origin = URL.parse(url)?.origin ?? 'null';
  return origin === 'null' ? '' : origin;
}
