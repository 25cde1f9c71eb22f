import { Menu, type MenuItemConstructorOptions, type WebContents } from 'electron';
import { isRemoteContents } from '../backends.ts';
import type { HubWindow } from '../registry.ts';
import type { Handlers } from './registerHandlers.ts';
import { getTargetHubWindow, windowForSender } from './senders.ts';

/** An item as pages describe it. */
interface PageMenuItem {
  id?: string;
  label?: string;
  type?: MenuItemConstructorOptions['type'];
  checked?: boolean;
  disabled?: boolean;
  accelerator?: string;
  submenu?: PageMenuItem[] | null;
}

/** Items of one menu, with those of all its submenus. */
const MAX_ITEMS = 500;
const MAX_LABEL = 500;

/** Native menus that pages pop up: one at a time in the whole application. */
export class ContextMenus {
  readonly handlers: Handlers = {
    'window:show-context-menu': ({ sender }, items) => this.#show(sender, items),
    'window:close-context-menu': ({ sender }) => {
      const isForeign = isRemoteContents(sender) && this.#open?.owner !== windowForSender(sender);
      if (!isForeign) this.#close();
    },
  };
  #isBusy: (window: HubWindow) => boolean;
  #open: { menu: Menu; owner: HubWindow } | undefined;

  /** `isBusy` tells whether a question of an SSH host waits or shows on a window. */
  constructor(isBusy: (window: HubWindow) => boolean) {
    this.#isBusy = isBusy;
  }

  /** Closes the menu if it shows in that window. */
  closeIn(window: HubWindow): void {
    if (this.#open?.owner === window) this.#close();
  }

  #show(sender: WebContents, items: unknown): Promise<unknown> | null {
    const owner = getTargetHubWindow(sender);
    if (!owner || !Array.isArray(items) || items.length === 0) return null;
    // A menu comes up at the pointer, and takes clicks and keys meant for the window that the user is in.
    if (isRemoteContents(sender) && (!owner.isFocused() || this.#isBusy(owner))) return null;
    this.#close();

    return new Promise((resolve) => {
      const settle = (id: unknown) => {
        if (this.#open === open) this.#open = undefined;
        resolve(id);
      };
      const menu = Menu.buildFromTemplate(buildContextMenuTemplate(items, settle));
      const open = { menu, owner };
      this.#open = open;
      // Some platforms report the choice only after they have said that the menu is closed.
      menu.popup({ window: owner, callback: () => setImmediate(settle, null) });
    });
  }

  #close(): void {
    const open = this.#open;
    this.#open = undefined;
    if (open && !open.owner.isDestroyed()) open.menu.closePopup(open.owner);
  }
}

export function buildContextMenuTemplate(
  items: readonly PageMenuItem[],
  choose: (id: unknown) => void,
  room = { items: MAX_ITEMS },
): MenuItemConstructorOptions[] {
  return items.slice(0, room.items).flatMap((item) => {
    if (room.items-- <= 0) return [];
    const { id, type = 'normal', checked, accelerator } = item;
    const label = String(item.label ?? '').slice(0, MAX_LABEL);
    const submenu = item.submenu ?? [];
    if (type === 'separator') return { type };
    const common = { id, label, enabled: !item.disabled };
    if (type === 'submenu' || submenu.length > 0) {
      return { ...common, submenu: buildContextMenuTemplate(submenu, choose, room) };
    }
    return {
      ...common,
      type,
      checked,
      accelerator,
      registerAccelerator: false,
      click: () => choose(id),
    };
  });
}
