import { WebContents } from '../contents/contents.ts';
import { Offered } from '../offered.ts';
import { later } from '../state.ts';
import { type Color, parseColor } from '../system/colors.ts';

type ViewOffers = Pick<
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

/** A rectangle in the stack of a window. The last child lies on top. */
export class View extends Offered implements ViewOffers {
  #children: View[] = [];
  #parent: View | undefined;
  #bounds: Electron.Rectangle = { x: 0, y: 0, width: 0, height: 0 };
  #visible = true;
  #color: Color | undefined;

  static colorOf(view: View): Color | undefined {
    return view.#color;
  }

  /** Whether the page lies somewhere below the view. */
  static shows(view: View, contents: object): boolean {
    const isShown = view instanceof WebContentsView && (view.webContents as object) === contents;
    return isShown || view.#children.some((child) => View.shows(child, contents));
  }

  get children(): Electron.View[] {
    return [...this.#children] as unknown as Electron.View[];
  }

  addChildView(child: Electron.View, index = this.#children.length): void {
    const view = child as unknown as View;
    const known = this.#children.includes(view);
    view.#parent?.removeChildView(child);
    // A child that is added again becomes the topmost one, whatever the index says.
    this.#children.splice(known ? this.#children.length : index, 0, view);
    view.#parent = this;
  }

  removeChildView(child: Electron.View): void {
    const index = this.#children.indexOf(child as unknown as View);
    if (index < 0) return;
    this.#children.splice(index, 1);
    (child as unknown as View).#parent = undefined;
  }

  setBounds(bounds: Electron.Rectangle): void {
    const { x, y, width, height } = this.#bounds;
    if (x === bounds.x && y === bounds.y && width === bounds.width && height === bounds.height)
      return;
    this.#bounds = { ...bounds };
    later(() => this.emit('bounds-changed'));
  }
  getBounds(): Electron.Rectangle {
    return { ...this.#bounds };
  }
  setVisible(visible: boolean): void {
    this.#visible = visible;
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
    this.#contents = given ?? new WebContents(webPreferences);
  }

  /** Nothing once the page is gone, whatever the type says: so it is in Electron. */
  get webContents(): Electron.WebContents {
    const contents = this.#contents.isDestroyed() ? undefined : this.#contents;
    return contents as unknown as Electron.WebContents;
  }

  override setBounds(bounds: Electron.Rectangle): void {
    super.setBounds(bounds);
    WebContents.pageOf(this.#contents).surface.setSize(bounds.width, bounds.height);
  }

  override setBackgroundColor(color: string): void {
    super.setBackgroundColor(color);
    WebContents.pageOf(this.#contents).post('Emulation.setDefaultBackgroundColorOverride', {
      color: parseColor(color),
    });
  }
}
