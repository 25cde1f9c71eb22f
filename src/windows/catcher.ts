import { once } from 'node:events';
import timers from 'node:timers/promises';
import type { BaseWindow, View, WebContents, WebContentsView } from 'electron';
import { hubWindowRecord, registerCatcherWebContents } from './registry.ts';

const CATCHER_DATA_URL = `data:text/html;charset=utf-8,${encodeURIComponent(
  '<!doctype html><style>html,body{width:100%;height:100%;margin:0;overflow:hidden;background:transparent;user-select:none}</style><body></body>',
)}`;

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
  #recovery = new AbortController();

  constructor(window: BaseWindow, view: WebContentsView) {
    this.#window = window;
    this.#view = view;
    this.#contents = view.webContents;
    const record = hubWindowRecord(window);
    if (record) record.catcherView = view;
    registerCatcherWebContents(window, view.webContents);
    // Before anybody else's: whoever hears of a crash later finds the catcher gone or on its way.
    this.#contents.on('render-process-gone', (_event, { reason }) => {
      if (reason !== 'clean-exit') this.#crashed();
    });
    this.#contents.once('destroyed', () => this.#recovery.abort());
    this.#guard();
    this.place();
    this.#contents.loadURL(CATCHER_DATA_URL).catch(() => {});
  }

  /** Puts the view directly above the higher of the tabs and the Hub view. */
  place(): void {
    const { contentView } = this.#window;
    const { clipView, hubView } = hubWindowRecord(this.#window) ?? {};
    const others = contentView.children.filter((child) => child !== this.#view);
    const layers = [clipView, hubView].map((view) => others.indexOf(view as View));
    const index = Math.max(...layers) + 1;
    if (contentView.children[index] === this.#view) return;
    // A child that is added again would become the topmost one.
    contentView.removeChildView(this.#view);
    contentView.addChildView(this.#view, index);
  }

  dispose(): void {
    this.#recovery.abort();
    if (!this.#contents.isDestroyed()) this.#contents.close();
  }

  #guard(): void {
    const contents = this.#contents;
    const stay = (event: { url: string; isMainFrame: boolean; preventDefault(): void }) => {
      if (!event.isMainFrame || event.url !== CATCHER_DATA_URL) event.preventDefault();
    };
    contents.on('will-navigate', stay);
    contents.on('will-frame-navigate', stay);
    contents.on('will-redirect', stay);
    contents.setWindowOpenHandler(() => ({ action: 'deny' }));
    contents.setIgnoreMenuShortcuts(true);
    // A new document starts with the usual zoom.
    contents.on('dom-ready', () => {
      contents.setZoomMode('disabled');
      contents.setVisualZoomLevelLimits(1, 1).catch(() => {});
    });
  }

  #crashed(): void {
    this.#recovery.abort();
    if (this.#window.isDestroyed()) return;
    this.#view.setBounds(NOWHERE);
    this.#view.setVisible(false);
    // Attached, its new renderer could take the keyboard focus from the Hub view.
    this.#window.contentView.removeChildView(this.#view);
    const delay = CATCHER_CRASH_BACKOFF_MS[this.#crashesInARow++];
    if (delay === undefined) {
      delete hubWindowRecord(this.#window)?.catcherView;
      return;
    }
    this.#recovery = new AbortController();
    // Ended by the next crash or by the window.
    this.#recover(delay, this.#recovery.signal).catch(() => {});
  }

  async #recover(delay: number, signal: AbortSignal): Promise<void> {
    await timers.setTimeout(delay, undefined, { signal, ref: false });
    const loaded = await this.#reload(signal);
    signal.throwIfAborted();
    this.place();
    if (!loaded) return;
    await timers.setTimeout(CATCHER_STABLE_LOAD_RESET_MS, undefined, { signal, ref: false });
    this.#crashesInARow = 0;
  }

  async #reload(signal: AbortSignal): Promise<boolean> {
    const contents = this.#contents;
    if (contents.getURL() !== CATCHER_DATA_URL) {
      return contents.loadURL(CATCHER_DATA_URL).then(
        () => true,
        () => false,
      );
    }
    // In place, the engine binds the page's blocking wheel listeners anew.
    const outcome = Promise.race([
      once(contents, 'did-finish-load', { signal }).then(() => true),
      once(contents, 'did-fail-load', { signal }).then(() => false),
    ]);
    contents.reload();
    return outcome;
  }
}
