/*
 * Simulates windows with their shape, focus, parents and closing, and with a tree of views as
 * content. Bounds follow from the normal rectangle and the shape. A change to either goes through
 * reshape, which lays out the content view at once, so that a BrowserWindow resizes its page, and
 * emits the window's events later. The open windows and the focused one are kept in state, shared
 * by all. Closing emits close, and then finishClose destroys the window or asks its page, whose
 * end destroys it.
 */
import { app } from '../app/app.ts';
import { displayOf } from '../app/screen.ts';
import { WebContents } from '../contents/contents.ts';
import { PageFocus } from '../contents/focus.ts';
import { openPopupsWith, type PopupOptions } from '../contents/popups.ts';
import { ElectronObject, markDestroyed, onlyOn, preventable } from '../electronObject.ts';
import type { Page } from '../page/page.ts';
import { guarded, later, state } from '../state.ts';
import { View, WebContentsView } from './views.ts';

type Supported = Pick<
  Electron.BaseWindow,
  | 'id'
  | 'contentView'
  | 'getBounds'
  | 'setBounds'
  | 'getNormalBounds'
  | 'getContentBounds'
  | 'getContentSize'
  | 'getSize'
  | 'show'
  | 'showInactive'
  | 'hide'
  | 'focus'
  | 'blur'
  | 'isVisible'
  | 'isFocused'
  | 'minimize'
  | 'maximize'
  | 'unmaximize'
  | 'restore'
  | 'setFullScreen'
  | 'isMinimized'
  | 'isMaximized'
  | 'isFullScreen'
  | 'setTitle'
  | 'getTitle'
  | 'setBackgroundColor'
  | 'setTitleBarOverlay'
  | 'removeMenu'
  | 'close'
  | 'destroy'
  | 'isDestroyed'
>;

type Shape = 'normal' | 'maximized' | 'fullscreen';

/**
 * Ids start at 1 and aren't used again, so the id of a destroyed window finds no later one.
 */
let lastId = 0;

/** A window that exists in memory only. */
export class BaseWindow extends ElectronObject implements Supported {
  readonly contentView: Electron.View;
  /**
   * Receives the page focus when the window gets the focus. Undefined means that no page does.
   */
  keyPage: PageFocus | undefined;
  #id = ++lastId;
  /**
   * Kept while the window is maximized or in fullscreen, so it can return to these bounds.
   */
  #normal: Electron.Rectangle;
  #shape: Shape = 'normal';
  #shapeBeforeFullscreen: Shape = 'normal';
  /**
   * Separate from the shape, so a maximized window is still maximized after it was minimized and
   * restored.
   */
  #minimized = false;
  #visible = false;
  #title: string;
  /**
   * Undefined if the window was created without an overlay, and setTitleBarOverlay then throws.
   */
  #overlay: Electron.TitleBarOverlayOptions | undefined;
  #isModal: boolean;
  #children = new Set<BaseWindow>();

  constructor(options: Electron.BaseWindowConstructorOptions = {}) {
    super();
    const { width = 800, height = 600, title = app.getName(), show = true, fullscreen } = options;
    const area = app.run.screen;
    // Centred by default: a width of 800 on a screen of 1920 gives x 560.
    const { x = Math.round((area.width - width) / 2), y = Math.round((area.height - height) / 2) } =
      options;
    this.#normal = { x, y, width, height };
    this.#title = title;
    const contentView = new View();
    if (options.backgroundColor) contentView.setBackgroundColor(options.backgroundColor);
    this.contentView = contentView as unknown as Electron.View;
    const { titleBarOverlay } = options;
    if (titleBarOverlay) {
      // The value true enables the overlay without options. An object is copied, because
      // setTitleBarOverlay later writes to it.
      this.#overlay = typeof titleBarOverlay === 'object' ? { ...titleBarOverlay } : {};
    }
    // Set directly, so no event is emitted. Leaving fullscreen then leads to the normal shape.
    if (fullscreen) this.#shape = 'fullscreen';
    const parent = options.parent as unknown as BaseWindow | undefined;
    this.#isModal = options.modal ?? false;
    if (parent) {
      parent.#children.add(this);
      // Keeps the parent's set to children that are still open, so a modal window closed in time
      // isn't reported as a fault.
      this.once('closed', () => parent.#children.delete(this));
    }
    this.#layOut();
    state.windows.add(this);
    if (show) this.show();
  }

  /** The colours and height of the native window buttons. */
  static overlayOf(window: BaseWindow): Electron.TitleBarOverlayOptions | undefined {
    return window.#overlay;
  }

  static getAllWindows(): BaseWindow[] {
    return [...state.windows] as BaseWindow[];
  }
  static getFocusedWindow(): BaseWindow | null {
    return (state.focused as BaseWindow) ?? null;
  }
  static fromId(id: number): BaseWindow | null {
    return BaseWindow.getAllWindows().find((window) => window.id === id) ?? null;
  }

  get id(): number {
    return this.#id;
  }
  /** Only a `BrowserWindow` has a page of its own. */
  get webContents(): Electron.WebContents | undefined {
    return undefined;
  }

  getBounds(): Electron.Rectangle {
    // Maximized and fullscreen windows both get the work area, so a switch between the two emits
    // neither move nor resize.
    return this.#shape === 'normal' ? { ...this.#normal } : displayOf(this.#normal).workArea;
  }
  setBounds(bounds: Partial<Electron.Rectangle>): void {
    const before = this.getBounds();
    // Missing fields come from the current bounds. On a maximized window, setting just x keeps the
    // size of the work area but makes the shape normal.
    this.#normal = { ...before, ...bounds };
    // The old bounds are passed along, since the default in reshape would read them after the
    // change and see no difference.
    this.#reshape('normal', before);
  }
  getNormalBounds(): Electron.Rectangle {
    return { ...this.#normal };
  }
  getContentBounds(): Electron.Rectangle {
    return this.getBounds();
  }
  getContentSize(): number[] {
    return this.getSize();
  }
  getSize(): number[] {
    const { width, height } = this.getBounds();
    return [width, height];
  }

  show(): void {
    // This has to come first, as focus ignores a window that isn't visible.
    this.showInactive();
    this.focus();
  }
  showInactive(): void {
    if (this.#visible) return;
    this.#visible = true;
    // The flag changes at once but the event comes later, so a listener can still be attached
    // after the call.
    later(() => this.emit('show'));
  }
  hide(): void {
    if (!this.#visible) return;
    this.#visible = false;
    this.blur();
    later(() => this.emit('hide'));
  }
  isVisible(): boolean {
    return this.#visible && !this.#minimized;
  }

  focus(): void {
    if (!this.isVisible() || state.focused === this) return;
    // The old window emits blur before this one emits focus, and in between no window is focused.
    state.focused && (state.focused as BaseWindow).blur();
    state.focused = this;
    this.emit('focus', {});
    PageFocus.move(this.keyPage);
  }
  blur(): void {
    if (state.focused !== this) return;
    // Cleared before the event, so its listeners already find isFocused false.
    state.focused = undefined;
    this.emit('blur', {});
    PageFocus.move(undefined);
  }
  isFocused(): boolean {
    return state.focused === this;
  }
  holds(contents: object): boolean {
    return this.#pathTo(contents).length > 0;
  }
  shows(contents: object): boolean {
    // A hidden view anywhere on the path hides the page. The check with holds is needed because
    // every returns true for an empty path.
    return this.holds(contents) && this.#pathTo(contents).every((view) => view.getVisible());
  }

  minimize(): void {
    if (this.#minimized) return;
    this.#minimized = true;
    // A minimized window gives up the focus, and restore doesn't bring it back.
    this.blur();
    later(() => this.emit('minimize'));
  }
  restore(): void {
    // Undoes one state per call: a window that is maximized and minimized needs two calls to
    // become normal.
    if (this.#minimized) {
      this.#minimized = false;
      later(() => this.emit('restore'));
    } else this.unmaximize();
  }
  maximize(): void {
    if (this.#minimized) this.restore();
    this.showInactive();
    this.#reshape('maximized');
  }
  unmaximize(): void {
    // A fullscreen window is left alone, even if it was maximized before.
    if (this.#shape === 'maximized') this.#reshape('normal');
  }
  setFullScreen(on: boolean): void {
    // The state is compared inside this function, so on macOS it is the state at the time of the
    // delayed change that counts.
    const change = () => {
      if (on === this.isFullScreen()) return;
      // Remembers 'maximized' for the way back. The return above keeps a repeated call from
      // storing 'fullscreen' here.
      if (on) this.#shapeBeforeFullscreen = this.#shape;
      this.#reshape(on ? 'fullscreen' : this.#shapeBeforeFullscreen);
    };
    // On macOS the window first moves into its own space.
    if (process.platform === 'darwin') later(() => this.isDestroyed() || change());
    else change();
  }
  isMinimized(): boolean {
    return this.#minimized;
  }
  isMaximized(): boolean {
    return this.#shape === 'maximized';
  }
  isFullScreen(): boolean {
    return this.#shape === 'fullscreen';
  }

  setTitle(title: string): void {
    this.#title = title;
  }
  getTitle(): string {
    return this.#title;
  }
  setBackgroundColor(color: string): void {
    this.contentView.setBackgroundColor(color);
  }

  setTitleBarOverlay(options: Electron.TitleBarOverlayOptions): void {
    onlyOn(['win32', 'linux'], 'window.setTitleBarOverlay');
    if (!this.#overlay) throw new Error('Titlebar overlay is not enabled');
    // Options that are left out keep their earlier values.
    Object.assign(this.#overlay, options);
  }

  /** Does nothing, as windows have no menu here. */
  removeMenu(): void {
    onlyOn(['win32', 'linux'], 'window.removeMenu');
  }

  close(): void {
    const event = preventable();
    // Bound before the listeners run, as one of them may destroy the window.
    const finishClose = this.finishClose.bind(this);
    this.emit('close', event);
    // A refused close is reported to the application. If a listener has destroyed the window, it
    // is no longer in the set and nothing is left to finish.
    if (event.defaultPrevented) app.closeRefused();
    else if (state.windows.has(this)) finishClose();
  }

  /** Called when the application allows the close. */
  protected finishClose(): void {
    this.destroy();
  }

  /** Closes the window without asking. Pages in its views stay open until the application closes them. */
  destroy(): void {
    // Taking the window out of the set comes first, so a repeated or nested call ends here and
    // closed is emitted once.
    if (!state.windows.delete(this)) return;
    // Each child deletes itself from this set as it closes, which a Set allows during the loop.
    for (const child of this.#children) {
      // Electron crashes here.
      if (child.#isModal) {
        state.faults.push(`window ${this.id} was destroyed before its modal window ${child.id}`);
      }
      child.destroy();
    }
    this.blur();
    // Bound before the window is marked and called after it, so listeners of closed find
    // isDestroyed true.
    const closed = this.emit.bind(this, 'closed');
    markDestroyed(this);
    guarded(closed);
    app.windowClosed();
  }
  isDestroyed(): boolean {
    // Holds while the window is open. Once destroy has called markDestroyed, the answer is true.
    return false;
  }

  /**
   * Going from maximized to fullscreen emits enter-full-screen but not unmaximize, which needs the
   * normal shape as its target. Setting the same shape with the same bounds emits nothing.
   */
  #reshape(shape: Shape, before = this.getBounds()): void {
    const old = this.#shape;
    this.#shape = shape;
    const now = this.getBounds();
    this.#layOut();
    const events = {
      maximize: shape === 'maximized' && old !== 'maximized',
      unmaximize: old === 'maximized' && shape === 'normal',
      'enter-full-screen': shape === 'fullscreen' && old !== 'fullscreen',
      'leave-full-screen': old === 'fullscreen' && shape !== 'fullscreen',
      move: now.x !== before.x || now.y !== before.y,
      resize: now.width !== before.width || now.height !== before.height,
    };
    // Decided now, since the shape may have changed again by the time the events are emitted.
    const happened = Object.entries(events).filter(([, yes]) => yes);
    later(() => {
      for (const [event] of happened) this.emit(event);
    });
  }

  #pathTo(contents: object): View[] {
    return View.pathTo(this.contentView as unknown as View, contents);
  }

  /**
   * The content view starts at 0, 0 whatever the window's position, so a mere move emits no
   * bounds-changed.
   */
  #layOut(): void {
    const { width, height } = this.getContentBounds();
    this.contentView.setBounds({ x: 0, y: 0, width, height });
  }
}

// The class is declared further down. The arrow function puts off its use until a popup opens,
// when it exists.
openPopupsWith((options) => new BrowserWindow(options) as unknown as Electron.BrowserWindow);

export class BrowserWindow
  extends BaseWindow
  implements Pick<Electron.BrowserWindow, 'webContents' | 'loadURL'>
{
  #contents: Electron.WebContents;

  /** The options may contain the `webContents` of a page that another page has opened. */
  constructor(options: PopupOptions = {}) {
    // Kept hidden here, because showing would also focus the window before its page exists. The
    // caller's wish is followed at the end of the constructor.
    super({ ...options, show: false });
    const { webPreferences, webContents } = options;
    const view = new WebContentsView({ webPreferences, webContents });
    // A given colour wins. A transparent window without one gets a colour with zero alpha, and
    // otherwise none is set.
    const { backgroundColor = options.transparent ? '#00000000' : undefined } = options;
    if (backgroundColor) view.setBackgroundColor(backgroundColor);
    const contentView = this.contentView;
    contentView.addChildView(view as unknown as Electron.WebContentsView);
    // The base constructor has laid out the content view before this listener exists, so the first
    // size needs the direct call below.
    const fill = () => view.setBounds(contentView.getBounds());
    contentView.on('bounds-changed', fill);
    fill();
    // Kept in a field, because view.webContents turns undefined once the page is gone.
    const contents = view.webContents;
    this.#contents = contents;
    contents.focus();
    contents.on('page-title-updated', (event, title, explicitSet) => {
      // The page closes a moment after its window.
      if (this.isDestroyed()) return;
      this.emit('page-title-updated', event, title, explicitSet);
      // The window's listeners have run by now and can keep the old title by preventing the event.
      if (!event.defaultPrevented) this.setTitle(title);
    });
    contents.once('dom-ready', () => {
      if (!this.isDestroyed() && !this.isVisible()) this.emit('ready-to-show');
    });
    // Here a prevented event means that the application overrules the page and the close goes on.
    // Otherwise the page has refused it.
    contents.on('will-prevent-unload', (event) => {
      // After all listeners of the event.
      later(() => event.defaultPrevented || app.closeRefused());
    });
    // The usual end of a close: the page was asked, has gone and takes its window along. The check
    // skips a window that was destroyed first.
    contents.once('destroyed', () => {
      if (!this.isDestroyed()) this.destroy();
    });
    if (options.show ?? true) this.show();
  }

  /**
   * Finds open windows only, so the page of a destroyed window gives null.
   */
  static fromWebContents(contents: Electron.WebContents): BrowserWindow | null {
    const browserWindows = BaseWindow.getAllWindows().filter(
      (window) => window instanceof BrowserWindow,
    );
    return browserWindows.find((window) => window.webContents === contents) ?? null;
  }

  override get webContents(): Electron.WebContents {
    return this.#contents;
  }

  loadURL(url: string): Promise<void> {
    return this.webContents.loadURL(url);
  }

  /** Asks the page, whose end closes the window. */
  protected override finishClose(): void {
    this.#page.requestClose();
  }

  override destroy(): void {
    // Fetched while the window is intact. The page goes second, so closed is emitted before the
    // page is destroyed.
    const page = this.#page;
    super.destroy();
    page.destroy();
  }

  get #page(): Page {
    return WebContents.pageOf(this.#contents as unknown as WebContents);
  }
}
