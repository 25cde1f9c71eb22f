import { Menu, type MenuItemConstructorOptions, type WebContents } from 'electron';
import { isRemoteContents } from '../backends.ts';
import { interruptionLimitPerPage } from '../interruptions.ts';
import type { HubWindow } from '../registry.ts';
import type { Handlers } from './channelHandlers.ts';
import { getTargetHubWindow, windowForSender } from './senders.ts';

/** A menu item as the page describes it. */
interface PageMenuItem {
  id?: string;
  label?: string;
  type?: MenuItemConstructorOptions['type'];
  checked?: boolean;
  disabled?: boolean;
  accelerator?: string;
  submenu?: PageMenuItem[] | null;
}

/** Items of a menu and all its submenus together. */
const MAX_ITEMS = 500;
const MAX_LABEL_CHARS = 500;

/** Shows native menus for pages, one at a time in the whole application. */
export class ContextMenus {
  readonly handlers: Handlers = {
    'window:show-context-menu': ({ sender }, items) => this.#show(sender, items),
    'window:close-context-menu': ({ sender }) => {
      const isForeign = isRemoteContents(sender) && this.#open?.owner !== windowForSender(sender);
      if (!isForeign) this.#close();
    },
  };
  readonly #mayHostOpen = interruptionLimitPerPage();
  #isBusy: (window: HubWindow) => boolean;
  #open: { menu: Menu; owner: HubWindow } | undefined;

  /** `isBusy` tells whether a window shows a question about its SSH host, or is about to. */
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
    // A menu opens at the pointer, where it would get clicks meant for another window or for the question.
    if (isRemoteContents(sender) && (!owner.isFocused() || this.#isBusy(owner))) return null;
    // While a menu is open the user can click nothing else, so no host may open them without end.
    if (isRemoteContents(sender) && !this.#mayHostOpen(sender)) return null;
    this.#close();

    return new Promise((resolve) => {
      const settle = (id: unknown) => {
        if (this.#open === open) this.#open = undefined;
        resolve(id);
      };
      const menu = Menu.buildFromTemplate(buildContextMenuTemplate(items, settle));
      const open = { menu, owner };
      this.#open = open;
      // On some platforms the item's "click" comes after this callback.
      menu.popup({ window: owner, callback: () => setImmediate(settle, null) });
    });
  }

  #close(): void {
    const open = this.#open;
    this.#open = undefined;
    if (open && !open.owner.isDestroyed()) open.menu.closePopup(open.owner);
  }
}

/** Builds the menu that the page describes. `choose` gets the id of the clicked item, `room` counts the items left. */
export function buildContextMenuTemplate(
  items: readonly PageMenuItem[],
  choose: (id: unknown) => void,
  room = { items: MAX_ITEMS },
): MenuItemConstructorOptions[] {
  return items.slice(0, room.items).flatMap((item) => {
    if (room.items-- <= 0) return [];
    const { id, type = 'normal', checked, accelerator } = item;
    const label = String(item.label ?? '').slice(0, MAX_LABEL_CHARS);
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
