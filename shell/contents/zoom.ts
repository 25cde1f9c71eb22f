/*
 * Converts a page's zoom between factor and level, the exponent of 1.2, and keeps levels per
 * session and host. Setting either one stores the level and reapplies all open zooms, so that
 * pages with the same session and host change together. A main-frame commit reapplies too, as the
 * new address may have another host.
 */
import type { Page } from '../page/page.ts';

type Mode = Parameters<Electron.WebContents['setZoomMode']>[0];

const BASE = 1.2;
/**
 * Factors 0.25 to 5 give levels from about -7.6 to 8.8.
 */
const MIN_LEVEL = Math.log(0.25) / Math.log(BASE);
const MAX_LEVEL = Math.log(5) / Math.log(BASE);

/** Zoom levels of each session by host, as all its pages of a host share their zoom. */
const levels = new WeakMap<object, Map<string, number>>();
const zooms = new Set<PageZoom>();

export class PageZoom {
  #page: Page;
  #levels: Map<string, number>;
  #mode: Mode = 'default';

  constructor(page: Page, session: object) {
    this.#page = page;
    this.#levels = levels.get(session) ?? new Map();
    levels.set(session, this.#levels);
    zooms.add(this);
    page.navigations.on('committed', ({ isMainFrame }) => {
      if (isMainFrame) this.#apply();
    });
    page.on('closed', () => zooms.delete(this));
  }

  get level(): number {
    return this.#mode === 'disabled' ? 0 : (this.#levels.get(this.#host) ?? 0);
  }
  set level(level: number) {
    if (this.#mode === 'disabled') return;
    this.#levels.set(this.#host, Math.min(Math.max(level, MIN_LEVEL), MAX_LEVEL));
    for (const zoom of zooms) zoom.#apply();
  }

  get factor(): number {
    return BASE ** this.level;
  }
  set factor(factor: number) {
    this.level = Math.log(factor) / Math.log(BASE);
  }

  /**
   * `disabled` reads as level 0, factor 1, but the host's stored level stays for its other pages.
   */
  set mode(mode: Mode) {
    this.#mode = mode;
    this.#apply();
  }

  get #host(): string {
    return URL.parse(this.#page.navigations.url)?.hostname ?? '';
  }

  #apply(): void {
    this.#page.surface.zoom = this.factor;
  }
}
