import { setTimeout } from 'node:timers/promises';
import type { Session } from '../engine/devtools.ts';
import type { Page } from './page.ts';

/** Time after which a screenshot is requested again. It doubles with each request. */
const FIRST_CAPTURE_MS = 50;
const LONGEST_CAPTURE_MS = 5_000;

/** Time that a page may take to get its size, and the number of times that it is told to. */
const RESIZE_MS = 100;
const RESIZE_ATTEMPTS = 20;

/** The size, zoom and fullscreen state of a page. */
export class PageSurface {
  #page: Page;
  #browser: Session;
  #windowId: number | undefined;
  #asking: Promise<{ windowId: number }> | undefined;
  #size = { width: 800, height: 600 };
  #zoom = 1;
  #isFullscreen = false;

  constructor(page: Page, browser: Session) {
    this.#page = page;
    this.#browser = browser;
  }

  get size(): { width: number; height: number } {
    return this.#size;
  }

  get zoom(): number {
    return this.#zoom;
  }

  /** Chromium gets a zoom as a smaller page with larger pixels. */
  set zoom(zoom: number) {
    if (zoom === this.#zoom) return;
    this.#zoom = zoom;
    this.#resize();
    this.#override();
  }

  setSize(width: number, height: number): void {
    // Chromium refuses an empty size.
    if (width < 1 || height < 1) return;
    const size = { width: Math.round(width), height: Math.round(height) };
    if (size.width === this.#size.width && size.height === this.#size.height) return;
    this.#size = size;
    this.#resize();
  }

  /**
   * Chromium gives a fullscreen element the whole screen, Electron the size of its view. So this must be set before
   * the element enters fullscreen.
   */
  set isFullscreen(is: boolean) {
    if (is === this.#isFullscreen) return;
    this.#isFullscreen = is;
    this.#override();
    if (is) return;
    // A fullscreen window ignores a new size.
    this.#withWindow((windowId) => {
      const bounds = { windowState: 'normal' } as const;
      this.#browser.post('Browser.setWindowBounds', { windowId, bounds });
    });
    this.#resize();
    this.#correctSize().catch(() => {});
  }

  open(): void {
    this.#resize();
  }

  /** Sets the overrides again that another client has removed. */
  restore(): void {
    if (this.#zoom === 1 && !this.#isFullscreen) return;
    // Without this, the same override would restore the size but not the scale.
    this.#page.post('Emulation.clearDeviceMetricsOverride');
    this.#override();
  }

  /** A screenshot as PNG. If the page is zoomed, it can be a pixel larger than the view. */
  async capture(): Promise<Buffer> {
    const asked: Promise<{ data: string }>[] = [];
    // A page that hasn't been painted yet leaves the request unanswered or refuses it. A further request wakes the
    // page.
    for (let patience = FIRST_CAPTURE_MS; ; patience *= 2) {
      asked.push(this.#requestPicture());
      const answer = Promise.any(asked).catch(({ errors }: AggregateError) => {
        if (patience > LONGEST_CAPTURE_MS || !/Unable to capture/.test(errors.at(-1)))
          throw errors[0];
        return setTimeout(patience);
      });
      const picture = await Promise.race([answer, setTimeout(patience)]);
      if (picture) return Buffer.from(picture.data, 'base64');
    }
  }

  /**
   * Requests a screenshot. For that of a zoomed page, Chromium changes the page's size, and then brings back the earlier
   * one, even if the view has another size by then.
   */
  async #requestPicture(): Promise<{ data: string }> {
    const settings = { format: 'png', optimizeForSpeed: true } as const;
    const picture = await this.#page.send('Page.captureScreenshot', settings);
    // The application's debugger may have given the page a size of its own.
    const isOurs = !this.#page.contents.debugger.isAttached();
    if (this.#zoom !== 1 && isOurs) this.#correctSize().catch(() => {});
    return picture;
  }

  get #layout() {
    return {
      width: Math.max(1, Math.round(this.#size.width / this.#zoom)),
      height: Math.max(1, Math.round(this.#size.height / this.#zoom)),
    };
  }

  #resize(): void {
    if (this.#isFullscreen) return this.#override();
    this.#resizeWindow(this.#layout);
  }

  #resizeWindow(size: { width: number; height: number }): void {
    this.#withWindow((windowId) => {
      this.#browser.post('Browser.setContentsSize', { windowId, ...size });
    });
  }

  /** Changes the window's size until the page follows, as Chromium may have given the page another one. */
  async #correctSize(): Promise<void> {
    for (let attempt = 0; attempt < RESIZE_ATTEMPTS && !this.#isFullscreen; attempt++) {
      await setTimeout(RESIZE_MS, undefined, { ref: false });
      await this.#page.untilRevived();
      const { width, height } = this.#layout;
      const expression = 'innerWidth + "x" + innerHeight';
      const { result } = await this.#page.send('Runtime.evaluate', { expression });
      if (result.value === `${width}x${height}`) return;
      this.#page.post('Emulation.clearDeviceMetricsOverride');
      this.#resizeWindow({ width, height: height + 1 });
      this.#resize();
      this.#override();
    }
  }

  #override(): void {
    if (this.#zoom === 1 && !this.#isFullscreen) {
      this.#page.post('Emulation.clearDeviceMetricsOverride');
      return;
    }
    // With the size 0, the page follows its window.
    const size = this.#isFullscreen ? this.#layout : { width: 0, height: 0 };
    const metrics = { ...size, deviceScaleFactor: this.#zoom, mobile: false };
    this.#page.post('Emulation.setDeviceMetricsOverride', metrics);
  }

  /** Synchronous if the window is known, since a screenshot may be requested next. */
  #withWindow(action: (windowId: number) => void): void {
    if (this.#windowId !== undefined) return action(this.#windowId);
    const { targetId } = this.#page;
    if (!targetId) return;
    this.#asking ??= this.#browser.send('Browser.getWindowForTarget', { targetId });
    this.#asking.then(
      ({ windowId }) => {
        this.#windowId = windowId;
        action(windowId);
      },
      () => {},
    );
  }
}
