import { state } from '../state.ts';
import { closePopup, itemsOf, Menu, type MenuItem, popup, showMenu } from './menu.ts';
import { trays } from './tray.ts';
import type { BaseWindow } from './windows.ts';

function itemIn(menu: Menu | null | undefined, label: string): MenuItem {
  const item = menu && itemsOf(menu).find((candidate) => candidate.label === label);
  if (!item) throw new Error(`No menu has an item "${label}"`);
  return item;
}

function tray() {
  const [only] = trays;
  if (!only) throw new Error('There is no tray icon');
  return only;
}

/** Commands by which tests use menus and the tray icon. */
export const menuCommands = {
  menu: () => {
    const menu = Menu.getApplicationMenu();
    return menu && showMenu(menu);
  },
  chooseMenuItem: (label: string) =>
    itemIn(Menu.getApplicationMenu(), label).click({}, state.focused as BaseWindow | undefined),
  popup: () => popup && showMenu(popup.menu),
  /** Runs an item of the open popup menu. As in Electron, the menu's close event comes first. */
  choosePopupItem: (label: string) => {
    const item = itemIn(popup?.menu, label);
    closePopup();
    item.click();
  },
  dismissPopup: () => closePopup(),
  tray: () => ({ toolTip: tray().toolTip, items: tray().shown }),
  chooseTrayItem: (label: string) => tray().choose(label),
  clickTray: () => void tray().emit('click', {}),
};
