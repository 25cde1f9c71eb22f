import { app, BrowserWindow, Menu, type MenuItemConstructorOptions, shell } from 'electron';
import { DOCS_URL } from '../util/services.ts';
import { unexpected } from '../util/unexpected.ts';
import { reloadAsItIs } from './pageRecovery.ts';
import { hubWindowRecord } from './registry.ts';
import { configureDebugConsoleMenu } from './windowControls.ts';
import { applyHubWindowZoom, resolveTargetHubWindow, type ZoomAction } from './zoom.ts';

interface ApplicationMenuActions {
  openNewWindow(): void;
  /** What a click on the update item does, by the label that the item has then. */
  updateActions: Readonly<Partial<Record<string, () => void>>>;
}

/** Sets the application menu. It is complete from the start, as Electron can't remove items later. */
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
        // On most keyboards "+" needs Shift, but users press the key without it.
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
 * Replaces Electron's own "Reload" items, which would load a Hub page with a one-time token that has been used. Like
 * them, it acts on windows with a single page.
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
