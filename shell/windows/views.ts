/*
 * Models the tree of views in a window, with their bounds, visibility, colour and order. The link
 * to the parent and the parent's list of children change together, so a view has one parent at
 * most. After a change to the tree or to visibility, PageFocus.leaveHidden is called with the new
 * state already in place. A view with a page also passes its size and colour on to that page.
 */
import { WebContents } from '../contents/contents.ts';
import { PageFocus } from '../contents/focus.ts';
import { ElectronObject } from '../electronObject.ts';
import { type Color, parseColor } from '../system/colors.ts';

type SupportedView = Pick<
  Electron.View,
  | 'children'
  | 'addChildView'
  | 'removeChildView'
  | 'setBounds'
  | 'getBounds'
  | 'setVisible'
  | 'getVisible'
  | 'setBackgroundColor'
>;

/** A view of a window. The last child is on top. */
export class View extends ElectronObject implements SupportedView {
  #children: View[] = [];
  #parent: View | undefined;
  /**
   * Relative to the parent. A new view has no area, so it isn't painted until it gets bounds.
   */
  #bounds: Electron.Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  #visible = true;
  #color: Color | undefined;

  static colorOf(view: View): Color | undefined {
    return view.#color;
  }

  /** The views from this one down to the page's. Empty if the page isn't in this view. */
  static pathTo(view: View, contents: object): View[] {
    // A page that is gone isn't found, since its view's webContents is undefined by then.
    if (view instanceof WebContentsView && (view.webContents as object) === contents) return [view];
    const below = view.#children.map((child) => View.pathTo(child, contents));
    // The search goes depth first. If a root has a child that shows the page, the child returns
    // [child] and the root [root, child].
    const path = below.find(({ length }) => length > 0);
    return path ? [view, ...path] : [];
  }

  get children(): Electron.View[] {
    // A copy, so callers can add or remove views while they loop over it.
    return [...this.#children] as unknown as Electron.View[];
  }

  addChildView(child: Electron.View, index = this.#children.length): void {
    const view = child as unknown as View;
    if (view instanceof WebContentsView && !view.webContents) {
      throw new Error("Can't add a destroyed child view to a parent view");
    }
    // Asked before the view leaves its parent, as it would not be found afterwards. With children
    // [a, b, c], adding a at index 1 gives [b, c, a].
    const known = this.#children.includes(view);
    view.#leaveParent();
    // As in Electron, a child that is added again moves to the top, whatever the index.
    this.#children.splice(known ? this.#children.length : index, 0, view);
    view.#parent = this;
    PageFocus.leaveHidden();
  }

  removeChildView(child: Electron.View): void {
    const view = child as unknown as View;
    // A view that isn't a child of this one stays where it is, so a second removal has no effect.
    if (view.#parent !== this) return;
    view.#leaveParent();
    PageFocus.leaveHidden();
  }

  #leaveParent(): void {
    const parent = this.#parent;
    // The link and the list agree, so indexOf finds the view. With -1, splice would remove the
    // last child instead.
    if (parent) parent.#children.splice(parent.#children.indexOf(this), 1);
    this.#parent = undefined;
  }

  setBounds(bounds: Electron.Rectangle): void {
    // As Electron, which accepts whole numbers only.
    if (![bounds.x, bounds.y, bounds.width, bounds.height].every(Number.isInteger)) {
      throw new TypeError(
        'Error processing argument at index 0, conversion failure from #<Object>',
      );
    }
    const { x, y, width, height } = this.#bounds;
    // Equal bounds emit no event, so listeners that lay out other views run for real changes only.
    if (x === bounds.x && y === bounds.y && width === bounds.width && height === bounds.height)
      return;
    // Copied, so a later change to the caller's object doesn't move the view without an event.
    this.#bounds = { ...bounds };
    this.emit('bounds-changed');
  }
  getBounds(): Electron.Rectangle {
    return { ...this.#bounds };
  }
  setVisible(visible: boolean): void {
    this.#visible = visible;
    PageFocus.leaveHidden();
  }
  getVisible(): boolean {
    return this.#visible;
  }
  setBackgroundColor(color: string): void {
    this.#color = parseColor(color);
  }
}

export class WebContentsView extends View implements Pick<Electron.WebContentsView, 'webContents'> {
  #contents: WebContents;

  constructor({ webPreferences, webContents }: Electron.WebContentsViewConstructorOptions = {}) {
    super();
    const given = webContents as unknown as WebContents | undefined;
    // A given page is adopted as it is, and webPreferences are then not used.
    this.#contents = given ?? new WebContents(webPreferences);
  }

  /** Undefined once the page is gone, as in Electron, though the type doesn't say so. */
  get webContents(): Electron.WebContents {
    const contents = this.#contents.isDestroyed() ? undefined : this.#contents;
    return contents as unknown as Electron.WebContents;
  }

  override setBounds(bounds: Electron.Rectangle): void {
    super.setBounds(bounds);
    // Runs even when the bounds are unchanged, as the early return in the base method ends just
    // that method. The position stays with the view.
    WebContents.pageOf(this.#contents).surface.setSize(bounds.width, bounds.height);
  }

  override setBackgroundColor(color: string): void {
    super.setBackgroundColor(color);
    // For a view with a page, windowPicture draws the page's capture and no fill, so the colour
    // has to reach the page itself.
    WebContents.pageOf(this.#contents).post('Emulation.setDefaultBackgroundColorOverride', {
      color: parseColor(color),
    });
  }
}
