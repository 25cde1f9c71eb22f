import type { EventEmitter } from 'node:events';
import type {
  BaseWindow,
  RenderProcessGoneDetails,
  View,
  WebContents,
  WebContentsView,
} from 'electron';
import { pageAddress } from '../util/html.ts';
import { hubWindowRecord, registerCatcherWebContents } from './registry.ts';

const CATCHER_DATA_URL = pageAddress(
  '<!doctype html><style>html,body{width:100%;height:100%;margin:0;overflow:hidden;background:transparent;user-select:none}</style><body></body>',
);

/** How long to wait before each recovery in a row. One more crash, and the window goes without. */
const CATCHER_CRASH_BACKOFF_MS: readonly number[] = [100, 500, 2_000];
/** A recovered catcher that runs this long counts as sound again. */
const CATCHER_STABLE_LOAD_RESET_MS = 5_000;

const NOWHERE = { x: 0, y: 0, width: 0, height: 0 };

/**
 * Makes the view the window's catcher: the empty transparent page above the Hub view that takes the
 * input meant for a tab. Others size, show and hide it.
 */
export function attachCatcher(window: BaseWindow, view: WebContentsView): void {
  const catcher = new Catcher(window, view);
  window.once('closed', () => catcher.dispose());
}

/** Keeps the page empty and the view in its layer, and brings them back after crashes. */
class Catcher {
  readonly #window: BaseWindow;
  readonly #view: WebContentsView;
  readonly #contents: WebContents;
  #crashesInARow = 0;
  #isReloading = false;
  #timer: NodeJS.Timeout | undefined;
  /** Takes back each listener on the page. */
  readonly #undo: (() => void)[] = [];

  constructor(window: BaseWindow, view: WebContentsView) {
    this.#window = window;
    this.#view = view;
    this.#contents = view.webContents;
    const record = hubWindowRecord(window);
    if (record) record.catcherView = view;
    registerCatcherWebContents(window, view.webContents);
    // Before anybody else's: whoever hears of a crash or a load later finds the catcher in its place.
    this.#on('render-process-gone', (_event, { reason }: RenderProcessGoneDetails) => {
      if (reason !== 'clean-exit') this.#crashed();
    });
    this.#on('did-finish-load', () => this.#returned(true));
    this.#on('did-fail-load', () => this.#returned(false));
    this.#guard();
    this.#place();
    this.#contents.loadURL(CATCHER_DATA_URL).catch(() => {});
  }

  dispose(): void {
    this.#letGo();
    if (!this.#contents.isDestroyed()) this.#contents.close();
  }

  /** Puts the view directly above the higher of the tabs and the Hub view, else on top. */
  #place(): void {
    const { contentView } = this.#window;
    const { clipView, hubView } = hubWindowRecord(this.#window) ?? {};
    const others = contentView.children.filter((child) => child !== this.#view);
    const layer = Math.max(...[clipView, hubView].map((view) => others.indexOf(view as View)));
    const index = layer < 0 ? others.length : layer + 1;
    if (contentView.children[index] === this.#view) return;
    // A child that is added again would become the topmost one.
    contentView.removeChildView(this.#view);
    contentView.addChildView(this.#view, index);
  }

  #guard(): void {
    const contents = this.#contents;
    const stay = (event: { url: string; isMainFrame: boolean; preventDefault(): void }) => {
      if (!event.isMainFrame || event.url !== CATCHER_DATA_URL) event.preventDefault();
    };
    for (const event of ['will-navigate', 'will-frame-navigate', 'will-redirect']) {
      this.#on(event, stay);
    }
    contents.setWindowOpenHandler(() => ({ action: 'deny' }));
    contents.setIgnoreMenuShortcuts(true);
    // A new document starts with the usual zoom.
    this.#on('dom-ready', () => {
      contents.setZoomMode('disabled');
      contents.setVisualZoomLevelLimits(1, 1).catch(() => {});
    });
  }

  #crashed(): void {
    this.#isReloading = false;
    clearTimeout(this.#timer);
    if (this.#window.isDestroyed()) return;
    this.#hide();
    // Attached, its new renderer could take the keyboard focus from the Hub view.
    this.#window.contentView.removeChildView(this.#view);
    const delay = CATCHER_CRASH_BACKOFF_MS[this.#crashesInARow++];
    if (delay !== undefined) return this.#wait(delay, () => this.#reload());
    delete hubWindowRecord(this.#window)?.catcherView;
    this.#letGo();
  }

  #reload(): void {
    const contents = this.#contents;
    if (contents.isDestroyed()) return;
    this.#isReloading = true;
    try {
      // In place, the engine binds the page's blocking wheel listeners anew.
      if (contents.getURL() === CATCHER_DATA_URL) contents.reload();
      else contents.loadURL(CATCHER_DATA_URL).catch(() => {});
    } catch {
      this.#returned(false);
    }
  }

  #returned(isWell: boolean): void {
    if (!this.#isReloading) return;
    this.#isReloading = false;
    this.#hide();
    this.#place();
    if (!isWell) return;
    this.#wait(CATCHER_STABLE_LOAD_RESET_MS, () => {
      this.#crashesInARow = 0;
    });
  }

  /** Others may have given it a place while it was away. */
  #hide(): void {
    this.#view.setBounds(NOWHERE);
    this.#view.setVisible(false);
  }

  #wait(ms: number, next: () => void): void {
    this.#timer = setTimeout(next, ms).unref();
  }

  #on<Args extends unknown[]>(event: string, listener: (...args: Args) => void): void {
    const events: EventEmitter = this.#contents;
    events.on(event, listener);
    this.#undo.push(() => events.off(event, listener));
  }

  #letGo(): void {
    clearTimeout(this.#timer);
    for (const undo of this.#undo.splice(0)) undo();
  }
}
