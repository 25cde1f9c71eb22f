/*
 * Builds menus from templates, runs their items and keeps the two current menus, the application
 * menu and the open popup, in module variables. Options and the defaults of a role become items
 * whose submenus are menus again, so searches walk the flattened tree from itemsOf. A key press
 * goes from pressMenuShortcut through hasKeys to the item's click, which runs either the role or
 * the item's own handler. showMenu turns a menu into plain data that later changes to the items
 * don't touch.
 */
import type { WebContents } from '../contents/contents.ts';
import { ElectronObject } from '../electronObject.ts';
import { state } from '../state.ts';
import { type Role, roles } from './menuRoles.ts';
import type { BaseWindow } from './windows.ts';

type Template = (Electron.MenuItemConstructorOptions | Electron.MenuItem | MenuItem)[];
type SupportedItem = Pick<
  Electron.MenuItem,
  | 'id'
  | 'label'
  | 'type'
  | 'enabled'
  | 'visible'
  | 'checked'
  | 'accelerator'
  | 'commandId'
  | 'click'
>;

/**
 * Shared by all menus, so an id tells apart two items with the same label.
 */
let lastCommandId = 0;

export class MenuItem implements SupportedItem {
  readonly commandId = ++lastCommandId;
  readonly type: Electron.MenuItem['type'];
  readonly role: Electron.MenuItemConstructorOptions['role'];
  readonly submenu: Menu | undefined;
  readonly accelerator: string | null;
  readonly acceleratorWorksWhenHidden: boolean;
  id: string;
  label: string;
  enabled: boolean;
  visible: boolean;
  checked: boolean;
  #click: Electron.MenuItemConstructorOptions['click'];
  #role: Role | undefined;

  constructor(options: Electron.MenuItemConstructorOptions) {
    // The keys of the roles are in lower case, so "selectAll" has to become "selectall" to be
    // found.
    const role = options.role && roles[options.role.toLowerCase()];
    if (options.role && !role) throw new Error(`The stand-in shell has no role "${options.role}"`);
    // A submenu in the options wins over that of the role.
    const submenu = options.submenu ?? (role ? role.submenu?.() : undefined);
    this.#role = role || undefined;
    this.#click = options.click;
    this.role = options.role;
    this.submenu = Array.isArray(submenu)
      ? Menu.buildFromTemplate(submenu)
      : (submenu as Menu | undefined);
    // Even an empty template becomes a Menu object, so an item with the role "help" is of type
    // 'submenu'.
    this.type = options.type ?? (this.submenu ? 'submenu' : 'normal');
    this.accelerator = options.accelerator ?? this.#role?.accelerator ?? null;
    this.acceleratorWorksWhenHidden = options.acceleratorWorksWhenHidden ?? true;
    this.id = options.id ?? '';
    this.label = options.label ?? this.#role?.label ?? '';
    this.enabled = options.enabled ?? true;
    this.visible = options.visible ?? true;
    this.checked = options.checked ?? false;
  }

  /** Runs the item. Clicks and shortcuts of the user call this as well. */
  click(event: object = {}, window?: BaseWindow, contents?: WebContents): void {
    if (!this.enabled) return;
    // Flipped before the handler runs, so the handler already reads the new state from the item.
    if (this.type === 'checkbox') this.checked = !this.checked;
    // A role takes the place of the item's own handler. An editing role has no run, so a click on
    // it ends here without effect.
    if (this.#role) return this.#role.run?.(window, contents);
    const item = this as unknown as Electron.MenuItem;
    this.#click?.(item, window as unknown as Electron.BaseWindow, event as Electron.KeyboardEvent);
  }

  /** Whether the application handles the item's shortcut. The page handles those of editing commands. */
  get takesKeys(): boolean {
    // A hidden item still counts unless acceleratorWorksWhenHidden is false. An item with the role
    // "copy" is passed over, as that role has no run, while an item without a role qualifies.
    const isReachable = this.visible || this.acceleratorWorksWhenHidden;
    return this.enabled && isReachable && (!this.#role || this.#role.run !== undefined);
  }
}

type SupportedMenu = Pick<
  Electron.Menu,
  'items' | 'append' | 'insert' | 'getMenuItemById' | 'popup' | 'closePopup'
>;

export class Menu extends ElectronObject implements SupportedMenu {
  #items: MenuItem[] = [];

  /**
   * Finished items are taken over with their command ids. Plain options become new items, whose
   * constructor calls this method again for a nested template.
   */
  static buildFromTemplate(template: Template): Menu {
    const menu = new Menu();
    for (const item of template) {
      menu.#items.push(
        item instanceof MenuItem ? item : new MenuItem(item as Electron.MenuItemConstructorOptions),
      );
    }
    return menu;
  }
  static getApplicationMenu(): Menu | null {
    return applicationMenu;
  }
  static setApplicationMenu(menu: Electron.Menu | null): void {
    applicationMenu = menu as unknown as Menu | null;
  }

  get items(): Electron.MenuItem[] {
    // This is the menu's own array, so changing it changes the menu.
    return this.#items as unknown as Electron.MenuItem[];
  }
  append(item: Electron.MenuItem): void {
    this.insert(this.#items.length, item);
  }
  insert(position: number, item: Electron.MenuItem): void {
    this.#items.splice(position, 0, item as unknown as MenuItem);
  }
  getMenuItemById(id: string): Electron.MenuItem | null {
    // Submenus are searched too. If several items share the id, the first one from the top wins.
    return (itemsOf(this).find((item) => item.id === id) ?? null) as Electron.MenuItem | null;
  }

  popup({ window, callback }: Electron.PopupOptions = {}): void {
    // The variable holds one popup, so an open one is closed first, with its event and callback.
    closePopup();
    popup = { menu: this, window: window ?? (state.focused as never), callback };
    this.emit('menu-will-show', {});
  }
  closePopup(window?: Electron.BaseWindow): void {
    // Leaves the popup of another menu alone, and with a window given also one that was opened for
    // a different window.
    if (popup?.menu === this && (!window || popup.window === window)) closePopup();
  }
}

interface Popup {
  menu: Menu;
  window: Electron.BaseWindow | undefined;
  callback: (() => void) | undefined;
}

/** The popup menu that is open. */
export let popup: Popup | undefined;
let applicationMenu: Menu | null = null;

export function closePopup(): void {
  // The variable is cleared before the event and the callback, so a popup that they open stays
  // open, and a nested call finds nothing to close.
  const closing = popup;
  popup = undefined;
  closing?.menu.emit('menu-will-close', {});
  closing?.callback?.();
}

/** All items of a menu and its submenus. */
export function itemsOf(menu: Menu): MenuItem[] {
  const items = menu.items as unknown as MenuItem[];
  // An item comes right before the items of its submenu: File with Open inside, followed by Edit,
  // gives File, Open, Edit.
  return items.flatMap((item) => [item, ...(item.submenu ? itemsOf(item.submenu) : [])]);
}

interface PressedKey {
  key: string;
  modifiers: readonly string[];
}

/** Runs the item of the application menu that has this shortcut. Returns false if there is none. */
export function pressMenuShortcut(
  pressed: PressedKey,
  window: BaseWindow,
  contents: WebContents,
): boolean {
  const items = applicationMenu ? itemsOf(applicationMenu) : [];
  // If two items share a shortcut, the first that takes keys wins, so a disabled item doesn't
  // block a later one.
  const item = items.find((candidate) => candidate.takesKeys && hasKeys(candidate, pressed));
  item?.click({}, window, contents);
  return item !== undefined;
}

/** The modifier key of most shortcuts. */
export const commandKey = () => (process.platform === 'darwin' ? 'Meta' : 'Control');

function hasKeys({ accelerator }: MenuItem, { key, modifiers }: PressedKey): boolean {
  if (!accelerator) return false;
  const command = commandKey();
  const names: Record<string, string> = {
    CmdOrCtrl: command,
    CommandOrControl: command,
    Command: 'Meta',
    Cmd: 'Meta',
    Ctrl: 'Control',
  };
  // With "CmdOrCtrl+Shift+I" outside macOS, held becomes Control and Shift once the last part,
  // "I", is taken off as the key. Names without an entry stay as they are.
  const held = accelerator.split('+').map((name) => names[name] ?? name);
  let wanted = held.pop() ?? '';
  // "+" is typed with Shift.
  if (wanted === 'Plus') {
    wanted = '+';
    held.push('Shift');
  }
  // The order of modifiers doesn't matter, but their number does, so Ctrl+S doesn't match when
  // Shift is held as well.
  const sameModifiers =
    held.length === modifiers.length && held.every((name) => modifiers.includes(name));
  return sameModifiers && wanted.toLowerCase() === key.toLowerCase();
}

/** A menu item as the user sees it. */
export interface ShownItem {
  label: string;
  type: string;
  enabled: boolean;
  visible: boolean;
  checked: boolean;
  commandId: number;
  submenu?: ShownItem[];
}

/**
 * The commandId leads from this copy back to the live item, even if its label changes later.
 */
export function showMenu(menu: Menu): ShownItem[] {
  return (menu.items as unknown as MenuItem[]).map((item) => {
    const { label, type, enabled, visible, checked, commandId, submenu } = item;
    const shown = { label, type, enabled, visible, checked, commandId };
    return submenu ? { ...shown, submenu: showMenu(submenu) } : shown;
  });
}
