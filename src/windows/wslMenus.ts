import { app, Menu, MenuItem, type MenuItemConstructorOptions } from 'electron';
import {
  getActiveWslDistro,
  listWslDistros,
  persistWslDistro,
} from '../languageServer/wsl/distros.ts';
import { isWslAvailable } from '../languageServer/wsl/tool.ts';
import { getWslStatePath } from '../util/paths.ts';
import { insertTrayMenuItem } from './tray.ts';

/** Index of the WSL items in the File menu: below "New Window". */
const FILE_MENU_POSITION = 1;
/** Index of the WSL items in the tray's menu: above the item that opens a window. */
const TRAY_POSITION = 2;

/** Restarts the application with its language server in a WSL distribution, or outside WSL if the name is empty. */
export function relaunchWithWslDistro(distro: string): void {
  if (distro === getActiveWslDistro()) return;
  persistWslDistro(getWslStatePath(), distro);
  const args = process.argv.slice(1).filter((arg) => !arg.startsWith('--wsl-distro'));
  if (distro) args.push(`--wsl-distro=${distro}`);
  app.relaunch({ args });
  app.quit();
}

/** Adds items to the File menu and the tray that restart the application in or outside WSL. */
export async function addWslMenuItems(): Promise<void> {
  const connect = await wslConnectMenuTemplate();
  if (!connect) return;
  const templates = [connect, wslReopenLocallyTemplate()].filter((each) => each !== undefined);
  const menu = Menu.getApplicationMenu();
  const fileMenu = menu?.items.find(({ label }) => label === 'File')?.submenu;
  templates.forEach((template, index) => {
    fileMenu?.insert(FILE_MENU_POSITION + index, new MenuItem(template));
    // The tray has them too, since Windows shows no menu bar with a hidden title bar.
    insertTrayMenuItem(TRAY_POSITION + index, new MenuItem(template));
  });
  Menu.setApplicationMenu(menu);
}

async function wslConnectMenuTemplate(): Promise<MenuItemConstructorOptions | undefined> {
  if (!isWslAvailable()) return;
  try {
    const distros = await listWslDistros();
    if (distros.length === 0) return;
    return { label: 'Connect to WSL', submenu: distros.map(({ name }) => distroItem(name)) };
  } catch (error) {
    console.error('Failed to list WSL distros:', error);
  }
}

function distroItem(name: string): MenuItemConstructorOptions {
  const checked = name === getActiveWslDistro();
  return {
    label: name,
    type: 'checkbox',
    checked,
    click(item) {
      // The click has toggled the check mark, but this run stays in its distribution.
      item.checked = checked;
      relaunchWithWslDistro(name);
    },
  };
}

function wslReopenLocallyTemplate(): MenuItemConstructorOptions | undefined {
  if (!getActiveWslDistro()) return;
  return { label: 'Reopen Locally', click: () => relaunchWithWslDistro('') };
}
