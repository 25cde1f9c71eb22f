/*
 * Keeps the living tray icons in a set, whose membership also decides whether an icon is
 * destroyed. Setting a menu stores the live menu next to a copy of its items. A choice finds the
 * label in the copy and goes by command id to the live item, which it clicks.
 */
import { existsSync } from 'node:fs';
import { ElectronObject } from '../electronObject.ts';
import { itemsOf, type Menu, type ShownItem, showMenu } from './menu.ts';

type Supported = Pick<Electron.Tray, 'setToolTip' | 'setContextMenu' | 'destroy' | 'isDestroyed'>;

export const trays = new Set<Tray>();

export class Tray extends ElectronObject implements Supported {
  toolTip = '';
  /** The menu as it was when it was set, since on Linux later changes don't show. */
  shown: ShownItem[] = [];
  #menu: Menu | undefined;

  constructor(image: string) {
    super();
    // Checked before the icon joins the set, so a failed construction leaves no icon behind.
    if (!existsSync(image)) throw new Error(`Failed to load image from path '${image}'`);
    trays.add(this);
  }

  setToolTip(toolTip: string): void {
    this.toolTip = toolTip;
  }
  setContextMenu(menu: Electron.Menu | null): void {
    this.#menu = menu as unknown as Menu;
    this.shown = menu ? showMenu(this.#menu) : [];
  }
  destroy(): void {
    trays.delete(this);
  }
  isDestroyed(): boolean {
    return !trays.has(this);
  }

  choose(label: string): void {
    // Searches the top level of the copy. An unknown label leaves commandId undefined, which
    // matches no item, so the error below follows.
    const { commandId } = this.shown.find((item) => item.label === label) ?? {};
    const items = this.#menu ? itemsOf(this.#menu) : [];
    const item = items.find((candidate) => candidate.commandId === commandId);
    if (!item) throw new Error(`The tray has no item "${label}"`);
    item.click();
  }
}
