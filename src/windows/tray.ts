/*
 * Shows the tray icon with its menu, and keeps the menu up to date. `createTray` stores both in
 * `current`, and the functions that change the menu do nothing before that. After each change they
 * set the menu on the tray again.
 */
import { join } from 'node:path';
import { app, Menu, type MenuItem, Tray } from 'electron';
import { PRODUCT_DISPLAY_NAME } from '../util/product.ts';
import { activateApplication } from './bringToFront.ts';
import { showOrCreateWindow } from './hubWindow.ts';

/**
 * Electron's tray icon vanishes once its object is garbage-collected, so this reference also keeps
 * it alive.
 */
let current: { tray: Tray; menu: Menu } | undefined;

export function createTray(): void {
  const isMac = process.platform === 'darwin';
  // macOS colours icons itself whose file name ends in "Template".
  const tray = new Tray(join(app.getAppPath(), isMac ? 'trayTemplate.png' : 'icon.png'));
  // `wslMenus.ts` inserts items below the separator.
  const menu = Menu.buildFromTemplate([
    { id: 'running-agents', label: countLabel(0), enabled: false },
    { type: 'separator' },
    { label: `Open ${PRODUCT_DISPLAY_NAME}`, click: open },
    { label: 'Quit', click: () => app.quit() },
  ]);
  tray.setToolTip(PRODUCT_DISPLAY_NAME);
  tray.setContextMenu(menu);
  if (!isMac) tray.on('click', open);
  current = { tray, menu };
}

function open(): void {
  activateApplication();
  showOrCreateWindow();
}

export function insertTrayMenuItem(position: number, item: MenuItem): void {
  if (!current) return;
  const { tray, menu } = current;
  // A position past the end appends: 9 in the initial menu of four items becomes 4.
  menu.insert(Math.min(position, menu.items.length), item);
  tray.setContextMenu(menu);
}

export function updateTrayAgentCount(count: number): void {
  const item = current?.menu.getMenuItemById('running-agents');
  if (!current || !item) return;
  item.label = countLabel(count);
  // Linux shows changed items only after the menu has been set again.
  current.tray.setContextMenu(current.menu);
}

function countLabel(count: number): string {
  // Written this way, NaN counts as none, too.
  if (!(count > 0)) return 'No agents running';
  return count === 1 ? '1 agent running' : `${count} agents running`;
}
