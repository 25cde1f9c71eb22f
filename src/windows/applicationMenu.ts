import { app, BrowserWindow, Menu, type MenuItemConstructorOptions, shell } from 'electron';
import { DOCS_URL } from '../util/services.ts';
import { unexpected } from '../util/unexpected.ts';
import { reloadAsItIs } from './pageRecovery.ts';
import { hubWindowRecord } from './registry.ts';
import { configureDebugConsoleMenu } from './windowControls.ts';
import { applyHubWindowZoom, resolveTargetHubWindow, type ZoomAction } from './zoom.ts';

export interface ApplicationMenuActions {
  openNewWindow(): void;
  /** What the update item does, by the label it has at the time. */
  updateActions: Readonly<Partial<Record<string, () => void>>>;
}

/** The platform's usual menu with our own items. Items can't be taken out of a menu once it's built. */
export function setupApplicationMenu(
  { openNewWindow, updateActions }: ApplicationMenuActions,
  isMac = process.platform === 'darwin',
): void {
  const separator = { type: 'separator' } as const;
  const applicationItems: MenuItemConstructorOptions[] = [
    { role: 'about' },
    {
      id: 'check-for-updates',
      label: 'Check for Updates',
      click: ({ label }) => updateActions[label]?.(),
    },
    separator,
    { role: 'services' },
    separator,
    { role: 'hide' },
    { role: 'hideOthers' },
    { role: 'unhide' },
    separator,
    { role: 'quit' },
  ];
  const menu = Menu.buildFromTemplate([
    ...(isMac ? [{ label: app.name, submenu: applicationItems }] : []),
    {
      label: 'File',
      submenu: [
        { label: 'New Window', accelerator: 'CmdOrCtrl+Shift+N', click: openNewWindow },
        { role: isMac ? 'close' : 'quit' },
      ],
    },
    { role: 'editMenu' },
    {
      label: 'View',
      submenu: [
        reloadItem('Reload', 'CmdOrCtrl+R', false),
        reloadItem('Force Reload', 'CmdOrCtrl+Shift+R', true),
        { role: 'toggleDevTools' },
        separator,
        zoomItem('hub-reset-zoom', 'Actual Size', 'CmdOrCtrl+0', 'reset'),
        zoomItem('hub-zoom-in', 'Zoom In', 'CmdOrCtrl+Plus', 'in'),
        // "+" needs Shift on most keyboards.
        {
          ...zoomItem('hub-zoom-in-equal', 'Zoom In', 'CmdOrCtrl+=', 'in'),
          visible: false,
          acceleratorWorksWhenHidden: true,
        },
        zoomItem('hub-zoom-out', 'Zoom Out', 'CmdOrCtrl+-', 'out'),
        separator,
        { role: 'togglefullscreen' },
      ],
    },
    { role: 'windowMenu' },
    {
      role: 'help',
      submenu: [{ label: 'Docs', click: () => void shell.openExternal(DOCS_URL) }],
    },
  ]);
  configureDebugConsoleMenu(menu);
  Menu.setApplicationMenu(menu);
}

const zoomItem = (
  id: string,
  label: string,
  accelerator: string,
  action: ZoomAction,
): MenuItemConstructorOptions => ({
  id,
  label,
  accelerator,
  click: (_item, window) => {
    applyHubWindowZoom(resolveTargetHubWindow(window), action).catch(unexpected);
  },
});

/**
 * Reloads what the engine's own items do: windows with one page. Those would load a Hub page again with the
 * one-time token that it has used.
 */
const reloadItem = (
  label: string,
  accelerator: string,
  ignoringCache: boolean,
): MenuItemConstructorOptions => ({
  label,
  accelerator,
  click: (_item, window) => {
    if (!(window instanceof BrowserWindow)) return;
    const { reload } = hubWindowRecord(window) ?? {};
    if (reload) reload(ignoringCache);
    else reloadAsItIs(window.webContents, ignoringCache);
  },
});
