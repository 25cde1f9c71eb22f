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

/** Pauses before each reload after crashes in a row. After one more crash the window has no catcher any more. */
const CATCHER_CRASH_BACKOFF_MS: readonly number[] = [100, 500, 2_000];
/** After this time without a crash, the crashes before no longer count. */
const CATCHER_STABLE_LOAD_RESET_MS = 5_000;

/** Bounds of a hidden catcher. */
const NOWHERE = { x: 0, y: 0, width: 0, height: 0 };

/**
 * Makes the view the window's catcher: an empty, transparent page above the Hub page that gets the input for a tab.
 * `builtinBrowser/stack` moves, shows and hides it.
 */
export function attachCatcher(window: BaseWindow, view: WebContentsView): void {
  const catcher = new Catcher(window, view);
  window.once('closed', () => catcher.dispose());
}

/** Keeps the catcher's page empty and its view in the right layer, also after crashes. */
class Catcher {
  readonly #window: BaseWindow;
  readonly #view: WebContentsView;
  readonly #contents: WebContents;
  #crashesInARow = 0;
  #isReloading = false;
  #timer: NodeJS.Timeout | undefined;
  /** Removes the listeners on the page. */
  readonly #undo: (() => void)[] = [];

  constructor(window: BaseWindow, view: WebContentsView) {
    this.#window = window;
    this.#view = view;
    this.#contents = view.webContents;
    const record = hubWindowRecord(window);
    if (record) record.catcherView = view;
    registerCatcherWebContents(window, view.webContents);
    // These listeners come first, so that all others find the catcher's view in its place again.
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

  /** Puts the view directly above the tabs and the Hub page, or on top in a window without them. */
  #place(): void {
    const { contentView } = this.#window;
    const { clipView, hubView } = hubWindowRecord(this.#window) ?? {};
    const others = contentView.children.filter((child) => child !== this.#view);
    const layer = Math.max(...[clipView, hubView].map((view) => others.indexOf(view as View)));
    const index = layer < 0 ? others.length : layer + 1;
    if (contentView.children[index] === this.#view) return;
    // Without the removal, the view would become the topmost one.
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
    // These settings are lost with each document.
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
    // In the window, the new renderer could take the focus from the Hub page.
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
      // Only after a reload does Chromium wait for the page's wheel listeners again.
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

  /** Hides the view, which may have been moved and shown while the page was gone. */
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
