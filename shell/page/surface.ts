import { setTimeout } from 'node:timers/promises';
import type { Session } from '../engine/devtools.ts';
import type { Page } from './page.ts';

/** How long a picture may take before it is asked for again. */
const FIRST_PATIENCE_MS = 50;
const LAST_PATIENCE_MS = 5_000;

/** How long a page may take to shrink again that has filled the screen, and how often it is told. */
const SHRINK_MS = 100;
const SHRINK_ATTEMPTS = 20;

/** What can be seen of a page: its size, its zoom, and whether an element of it fills the screen. */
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

  /** A zoomed page is a smaller one with larger pixels. */
  set zoom(zoom: number) {
    if (zoom === this.#zoom) return;
    this.#zoom = zoom;
    this.#resize();
    this.#override();
  }

  setSize(width: number, height: number): void {
    // Chromium refuses an empty page: it keeps its last size.
    if (width < 1 || height < 1) return;
    const size = { width: Math.round(width), height: Math.round(height) };
    if (size.width === this.#size.width && size.height === this.#size.height) return;
    this.#size = size;
    this.#resize();
  }

  /**
   * Chromium gives a fullscreen element the whole screen. The page is to have the size of its view
   * then as well, so this is said before the element gets there.
   */
  set isFullscreen(is: boolean) {
    if (is === this.#isFullscreen) return;
    this.#isFullscreen = is;
    this.#override();
    if (is) return;
    // A window takes no size before it is an ordinary one again.
    this.#withWindow((windowId) => {
      const bounds = { windowState: 'normal' } as const;
      this.#browser.post('Browser.setWindowBounds', { windowId, bounds });
    });
    this.#resize();
    this.#shrink().catch(() => {});
  }

  /** Called once the page is there. */
  open(): void {
    this.#resize();
  }

  /** Called when another client of the page has removed what was said about it. */
  restore(): void {
    if (this.#zoom === 1 && !this.#isFullscreen) return;
    // Set again as it was, it would bring back the size but not the scale.
    this.#page.post('Emulation.clearDeviceMetricsOverride');
    this.#override();
  }

  /** A picture of the page as PNG. With a zoom it can be a point larger than the view. */
  async capture(): Promise<Buffer> {
    const settings = { format: 'png', optimizeForSpeed: true } as const;
    const asked: Promise<{ data: string }>[] = [];
    // A page that was never painted leaves a request hanging, or refuses it; a further one wakes it.
    for (let patience = FIRST_PATIENCE_MS; ; patience *= 2) {
      asked.push(this.#page.send('Page.captureScreenshot', settings));
      const answer = Promise.any(asked).catch(({ errors }: AggregateError) => {
        if (patience > LAST_PATIENCE_MS || !/Unable to capture/.test(errors.at(-1)))
          throw errors[0];
        return setTimeout(patience);
      });
      const picture = await Promise.race([answer, setTimeout(patience)]);
      if (picture) return Buffer.from(picture.data, 'base64');
    }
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

  /** Chromium may leave the page as large as the screen until its window gets yet another size. */
  async #shrink(): Promise<void> {
    for (let attempt = 0; attempt < SHRINK_ATTEMPTS && !this.#isFullscreen; attempt++) {
      await setTimeout(SHRINK_MS, undefined, { ref: false });
      await this.#page.untilRevived();
      const { width, height } = this.#layout;
      const { result } = await this.#page.send('Runtime.evaluate', { expression: 'innerWidth' });
      if (result.value === width) return;
      this.#resizeWindow({ width, height: height + 1 });
      this.#resize();
    }
  }

  #override(): void {
    if (this.#zoom === 1 && !this.#isFullscreen) {
      this.#page.post('Emulation.clearDeviceMetricsOverride');
      return;
    }
    // Without a size of its own it follows the window.
    const size = this.#isFullscreen ? this.#layout : { width: 0, height: 0 };
    const metrics = { ...size, deviceScaleFactor: this.#zoom, mobile: false };
    this.#page.post('Emulation.setDeviceMetricsOverride', metrics);
  }

  /** At once if it can be, since a picture may be asked for next. */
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
