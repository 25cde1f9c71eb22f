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

/** How a test handles menus and the tray icon. */
export const menuCommands = {
  menu: () => {
    const menu = Menu.getApplicationMenu();
    return menu && showMenu(menu);
  },
  chooseMenuItem: (label: string) =>
    itemIn(Menu.getApplicationMenu(), label).click({}, state.focused as BaseWindow | undefined),
  popup: () => popup && showMenu(popup.menu),
  /** The close is reported before the choice, which the application must cope with. */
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
