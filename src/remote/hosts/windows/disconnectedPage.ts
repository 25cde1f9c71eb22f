import { randomBytes } from 'node:crypto';
import type { BrowserWindow, WebContents } from 'electron';
import { escapeHtml, pageAddress } from '../../../util/html.ts';
import { queryOf } from '../../../util/queryOf.ts';
import { THEME_COLORS } from '../../../windows/theme.ts';

/** Labels of the page's buttons, by action. */
const BUTTON_LABELS = { reconnect: 'Reconnect', stop: 'Stop Server', close: 'Close' };
export type DisconnectedPageAction = keyof typeof BUTTON_LABELS;

/** What a window shows while its host isn't connected. The caller has sanitised all texts. */
export type DisconnectedPageContent =
  | { state: 'connecting'; serverStopped?: boolean }
  | { state: 'restarting' }
  | { state: 'disconnected'; detail?: string; serverStopped?: boolean; canStop?: boolean };

interface PageLook {
  /** The host's name as the user has typed it. */
  label: string;
  dark: boolean;
}

/** Origin of the buttons' links. Their navigations are intercepted, and `.invalid` names never resolve. */
const ACTION_ORIGIN = 'https://ssh-window.invalid';

interface ShownPage {
  /** Part of the buttons' links, so that no other page can imitate them. */
  token: string;
  actions: DisconnectedPageAction[];
}

/** The page that was last shown in each window. */
const shownPages = new WeakMap<WebContents, ShownPage>();

/**
 * Shows the application's own page in a host's window. It is a `data:` URL, since the window may send no requests while
 * its host isn't connected. Resolves once the page has loaded, or another load has replaced it.
 */
export async function showDisconnectedPage(
  window: BrowserWindow,
  content: DisconnectedPageContent,
  look: PageLook,
): Promise<void> {
  if (window.isDestroyed() || window.webContents.isDestroyed()) return;
  const token = randomBytes(16).toString('hex');
  shownPages.set(window.webContents, { token, actions: actionsOf(content) });
  await window.webContents.loadURL(disconnectedPageUrl(content, look, token)).catch(() => {});
}

/** Whether a URL belongs to one of the page's buttons. */
export const isDisconnectedPageLink = (url: string) => URL.parse(url)?.origin === ACTION_ORIGIN;

/**
 * The action of the button that a link belongs to. A host's page can't trigger one: it doesn't know the token, and only
 * the application can load a `data:` URL into a window.
 */
export function disconnectedPageAction(
  contents: WebContents,
  url: string,
): DisconnectedPageAction | undefined {
  const link = URL.parse(url);
  const shown = shownPages.get(contents);
  if (link?.origin !== ACTION_ORIGIN || !shown) return undefined;
  if (queryOf(link).get('page') !== shown.token) return undefined;
  if (contents.isDestroyed() || !contents.getURL().startsWith('data:')) return undefined;
  return shown.actions.find((action) => link.pathname === `/${action}`);
}

function actionsOf(content: DisconnectedPageContent): DisconnectedPageAction[] {
  if (content.state !== 'disconnected') return ['close'];
  return content.canStop ? ['reconnect', 'stop', 'close'] : ['reconnect', 'close'];
}

interface Texts {
  title: string;
  heading: string;
  body: string;
  details?: string[];
}

function textsOf(content: DisconnectedPageContent, host: string): Texts {
  switch (content.state) {
    case 'restarting':
      return {
        title: 'Restarting…',
        heading: `Restarting the Quorvane server on ${host}…`,
        body: 'This window opens it again once it has started.',
      };
    case 'connecting':
      return {
        title: 'Reconnecting…',
        heading: `Reconnecting to ${host}…`,
        body: content.serverStopped
          ? `Its server on ${host} stopped, and its agents with it.`
          : `Agents keep running on ${host}.`,
      };
    case 'disconnected':
      return {
        title: 'Disconnected',
        heading: `Disconnected from ${host}`,
        body: content.serverStopped
          ? `Its agents on ${host} stopped with it.`
          : `Agents keep running on ${host} unless its server stopped.`,
        details: content.detail?.split('\n').filter((line) => line.trim()),
      };
  }
}

const STYLE = `
  html { height: 100%; -webkit-app-region: drag; }
  body { min-height: 100%; margin: 0; padding: 48px 24px; box-sizing: border-box; display: flex;
    flex-direction: column; align-items: center; justify-content: center; gap: 16px;
    font: 14px/1.5 system-ui, sans-serif; text-align: center; cursor: default; user-select: none; }
  h1 { margin: 0; font-size: 20px; font-weight: 600; overflow-wrap: anywhere; }
  p { margin: 0; max-width: 520px; overflow-wrap: anywhere; }
  .body { opacity: .7; }
  nav { display: flex; gap: 8px; margin-top: 8px; }
  a { padding: 6px 14px; border: 1px solid #8886; border-radius: 6px; color: inherit;
    text-decoration: none; -webkit-app-region: no-drag; }
  a:hover { background: #8883; }
  a.primary { border-color: #2f6fed; background: #2f6fed; color: #fff; }
  a:focus-visible { outline: 2px solid #2f6fed; outline-offset: 2px; }
  .spinner { width: 24px; height: 24px; border: 3px solid #8884; border-top-color: currentColor;
    border-radius: 50%; animation: turn 1s linear infinite; }
  @keyframes turn { to { transform: rotate(360deg); } }
  @media (prefers-reduced-motion: reduce) { .spinner { animation: none; } }
`;

function disconnectedPageUrl(
  content: DisconnectedPageContent,
  { label, dark }: PageLook,
  token: string,
): string {
  const { title, heading, body, details = [] } = textsOf(content, escapeHtml(label));
  const { background, foreground } = THEME_COLORS[dark ? 'DARK' : 'LIGHT'];
  const link = (action: DisconnectedPageAction) => {
    const look = action === 'reconnect' ? ' class="primary"' : '';
    return `<a${look} href="${ACTION_ORIGIN}/${action}?page=${token}">${BUTTON_LABELS[action]}</a>`;
  };
  return pageAddress(`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; style-src 'unsafe-inline'">
<title>${title}</title>
<style>${STYLE} :root { color-scheme: ${dark ? 'dark' : 'light'}; background: ${background}; color: ${foreground}; }</style>
</head>
<body>
${content.state === 'disconnected' ? '' : '<div class="spinner"></div>'}
<h1>${heading}</h1>
${details.map((line) => `<p>${escapeHtml(line)}</p>`).join('\n')}
<p class="body">${body}</p>
<nav>${actionsOf(content).map(link).join('')}</nav>
</body>
</html>`);
}
