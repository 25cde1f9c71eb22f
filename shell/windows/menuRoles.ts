/*
 * Supplies the label, shortcut, action and submenu that a menu item takes from its role. The
 * item's constructor looks the role up by name and fills in what its own options leave out, and
 * its click calls run with the window and page it was given. Submenus are templates that name
 * further roles, so these pass through the same lookup when the menu is built.
 */
import { app } from '../app/app.ts';
import type { WebContents } from '../contents/contents.ts';
import type { BaseWindow } from './windows.ts';

export interface Role {
  label: string;
  /**
   * Used where the item's options give no accelerator of their own.
   */
  accelerator?: string;
  /** Missing for editing commands, whose shortcuts the page handles. */
  run?: (window?: BaseWindow, contents?: WebContents) => void;
  /**
   * Called when an item with this role is built without a submenu in its options.
   */
  submenu?: () => Electron.MenuItemConstructorOptions[];
}

const isMac = () => process.platform === 'darwin';
/**
 * Differs from a missing run: the item still takes its shortcut, so pressMenuShortcut returns true
 * although nothing happens.
 */
const nothing = () => {};

/** Electron's menu roles, by their names in lower case. */
export const roles: Record<string, Role> = {
  about: { label: 'About', run: nothing },
  services: { label: 'Services', submenu: () => [] },
  hide: { label: 'Hide', accelerator: 'Command+H', run: nothing },
  hideothers: { label: 'Hide Others', accelerator: 'Command+Alt+H', run: nothing },
  unhide: { label: 'Show All', run: nothing },
  quit: { label: 'Quit', accelerator: 'CommandOrControl+Q', run: () => app.quit() },
  close: {
    label: 'Close Window',
    accelerator: 'CommandOrControl+W',
    // An item can be clicked without a window, as choosePopupItem does, and then nothing closes.
    run: (window) => window?.close(),
  },
  minimize: {
    label: 'Minimize',
    accelerator: 'CommandOrControl+M',
    run: (window) => window?.minimize(),
  },
  zoom: { label: 'Zoom', run: (window) => window?.maximize() },
  front: { label: 'Bring All to Front', run: nothing },
  togglefullscreen: {
    label: 'Toggle Full Screen',
    accelerator: 'F11',
    // The current state is read at the click, so the same item both enters and leaves fullscreen.
    run: (window) => window?.setFullScreen(!window.isFullScreen()),
  },
  toggledevtools: {
    label: 'Toggle Developer Tools',
    accelerator: 'Ctrl+Shift+I',
    run: (_window, contents) => (contents as unknown as Electron.WebContents).toggleDevTools(),
  },
  undo: { label: 'Undo', accelerator: 'CommandOrControl+Z' },
  redo: { label: 'Redo', accelerator: 'CommandOrControl+Shift+Z' },
  cut: { label: 'Cut', accelerator: 'CommandOrControl+X' },
  copy: { label: 'Copy', accelerator: 'CommandOrControl+C' },
  paste: { label: 'Paste', accelerator: 'CommandOrControl+V' },
  delete: { label: 'Delete' },
  selectall: { label: 'Select All', accelerator: 'CommandOrControl+A' },
  help: { label: 'Help', submenu: () => [] },
  editmenu: {
    label: 'Edit',
    // Being a function, it gives a fresh template to each item that is built from the role.
    submenu: () => [
      { role: 'undo' },
      { role: 'redo' },
      { type: 'separator' },
      { role: 'cut' },
      { role: 'copy' },
      { role: 'paste' },
      { role: 'delete' },
      { type: 'separator' },
      { role: 'selectAll' },
    ],
  },
  windowmenu: {
    label: 'Window',
    // The platform is read when the submenu is built, not when the module loads.
    submenu: () => [{ role: 'minimize' }, { role: 'zoom' }, { role: isMac() ? 'front' : 'close' }],
  },
};
