import type { BrowserWindow, Rectangle, Size, View } from 'electron';
import { getHubClipView, type HubWindow, hubWindowRecord } from '../../windows/registry.ts';
import { setHubSurfaceTransparent } from '../../windows/surfaces.ts';
import type { WcvBrowserRegistry } from '../browserRegistry.ts';
import { layOutClip, placeTab, recordPlace } from './clipGeometry.ts';
import { DEFAULT_HIDDEN_WCV_BOUNDS, hasArea } from './contentSize.ts';
import { fitToWindow, leaveFullscreen } from './htmlFullscreen.ts';
import type { WcvTabSnapshot } from './messages.ts';
import { hideTab, placeBelowHubView, putIntoClip } from './parking.ts';
import type { WcvBoundsOptions, WcvTabEntry } from './tab.ts';

/**
 * The part of a Hub window that shows a tab: one at most. All others are parked, which means that they go on
 * painting where the user doesn't see them.
 */
export class BrowserPane {
  readonly registry: WcvBrowserRegistry;
  readonly window: HubWindow;
  /** Key of the tab that the Hub page last asked to show. */
  requestedKey: string | undefined;
  /** Counted up when pending requests to show a tab become void. */
  resetEpoch = 0;
  /** The place of the last shown tab. New tabs start with its size. */
  slot: Rectangle | undefined;
  /** The tab whose page has brought the window into fullscreen. */
  #screenOwner: WcvTabEntry | undefined;
  #wasFullScreen: boolean;

  constructor(registry: WcvBrowserRegistry, window: HubWindow) {
    this.registry = registry;
    this.window = window;
    this.#wasFullScreen = window.isFullScreen();
    const fit = () => this.tabs.forEach(fitToWindow);
    const leave = () => {
      for (const tab of this.tabs) if (tab.htmlFullscreen) leaveFullscreen(tab, true);
    };
    // A `BaseWindow` emits all these events, though Electron declares some for `BrowserWindow` only.
    const events = window as BrowserWindow;
    // By then the page's own event has come, if a page was the cause.
    events.on('enter-full-screen', () =>
      setImmediate(() => {
        if (window.isDestroyed() || this.#screenOwner) return;
        this.#wasFullScreen = window.isFullScreen();
      }),
    );
    events.on('leave-full-screen', () => {
      this.#wasFullScreen = false;
    });
    events.on('resize', fit);
    events.on('enter-full-screen', fit);
    events.on('enter-html-full-screen', fit);
    events.on('leave-full-screen', leave);
    events.on('leave-html-full-screen', leave);
    events.once('closed', () => this.#dispose());
  }

  /** Three-layer windows: the view that holds and crops the tabs. */
  get clip(): View | undefined {
    return getHubClipView(this.window);
  }

  get tabs(): WcvTabEntry[] {
    return this.registry.getEntriesForWindow(this.window);
  }

  get shown(): WcvTabEntry | undefined {
    const shown = this.tabs.filter(({ visible, guest }) => visible && !guest.isDestroyed());
    return shown.find(({ tabKey }) => tabKey === this.requestedKey) ?? shown[0];
  }

  get isFocused(): boolean {
    return !this.window.isDestroyed() && this.window.isFocused();
  }

  get contentSize(): number[] {
    return this.window.isDestroyed() ? [] : this.window.getContentSize();
  }

  /** Shows the tab in its slot. If there is no such tab, the window shows none. */
  show(tabKey: string, slot: Rectangle, options?: WcvBoundsOptions): WcvTabSnapshot | null {
    const tab = this.registry.getEntry(tabKey);
    const hadArea = hasArea(this.shown?.boundsDip);
    this.requestedKey = tabKey;
    if (!tab || tab.guest.isDestroyed()) {
      this.hideShown();
      return null;
    }
    tab.visible = true;
    tab.lastShownAt = performance.now();
    tab.guest.setAudioMuted(this.registry.isUserMuted(tabKey));
    if (this.clip) {
      putIntoClip(tab);
      recordPlace(tab, slot, options);
      if (tab.hasClipSurface) setHubSurfaceTransparent(this.window, true);
      this.hideShown(tab);
      tab.reveal.startTimeout();
      this.layOut(!hadArea);
    } else {
      setHubSurfaceTransparent(this.window, true);
      placeBelowHubView(tab);
      // Sized only once it is in the window: else the page's popups would open in the wrong place.
      placeTab(tab, slot);
      this.hideShown(tab);
    }
    return tab.snapshot;
  }

  hideShown(spared?: WcvTabEntry): void {
    for (const tab of this.tabs) if (tab.visible && tab !== spared) hideTab(tab);
    if (!spared) this.layOut();
  }

  /** Hides the shown tab, and drops all requests to show one. Called when the Hub page reloads. */
  reset(): void {
    this.resetEpoch++;
    this.requestedKey = undefined;
    this.hideShown();
    this.registry.evictHiddenIfNeeded();
  }

  /** Drops the request to show the tab. */
  forgetRequest(tabKey: string): void {
    if (this.requestedKey === tabKey) this.requestedKey = undefined;
  }

  takeScreen(tab: WcvTabEntry): void {
    this.#screenOwner = tab;
    this.#noteLoan(!this.#wasFullScreen);
  }

  /** Takes the window out of fullscreen with the tab's page, unless the user had it so before. */
  giveScreenBack(tab: WcvTabEntry): void {
    if (this.#screenOwner !== tab) return;
    this.#screenOwner = undefined;
    this.#noteLoan(false);
    if (!this.#wasFullScreen && !this.window.isDestroyed()) this.window.setFullScreen(false);
  }

  /** Three-layer windows: places the clip view and the tabs in it. */
  layOut(bypassRatchet = false): void {
    if (!this.window.isDestroyed() && this.clip) layOutClip(this, this.clip, bypassRatchet);
  }

  /** Lays the tabs out again, and tells the listeners why. */
  refresh(reason: string): void {
    this.layOut();
    this.notifyChange(reason);
  }

  notifyChange(reason: string): void {
    if (this.window.isDestroyed()) return;
    for (const listener of [...this.registry.clipVisibilityListeners]) {
      listener(this.window, reason);
    }
  }

  /** The size of a tab in the clip view: its own, else that of the last shown tab. */
  sizeFor(wanted?: Size): Size {
    const known = [wanted, this.slot].find(hasArea);
    if (known) return { width: known.width, height: known.height };
    const { width, height } = DEFAULT_HIDDEN_WCV_BOUNDS;
    // At least as high as the window: an agent's step may keep this size while the tab is shown.
    return { width, height: Math.max(height, this.contentSize[1] ?? 0) };
  }

  /** Notes whether it is a page that has the window in fullscreen: the next start must not restore that. */
  #noteLoan(isLentToPage: boolean): void {
    const record = hubWindowRecord(this.window);
    if (record) record.isLentToPage = isLentToPage;
  }

  #dispose(): void {
    this.resetEpoch++;
    this.requestedKey = undefined;
    const { entries, evicted } = this.registry;
    for (const [tabKey, { parentWindow }] of [...entries, ...evicted]) {
      if (parentWindow === this.window) this.registry.dispose(tabKey);
    }
  }
}
