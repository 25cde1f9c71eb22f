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
 * Where a Hub window shows its tabs: one at most. All others are parked: alive, painting and unseen.
 */
export class BrowserPane {
  readonly registry: WcvBrowserRegistry;
  readonly window: HubWindow;
  /** The tab that the page last asked to show. */
  requestedKey: string | undefined;
  /** Raised when requests to show a tab no longer hold. */
  resetEpoch = 0;
  /** Where the window last had a tab: the size that a new one starts with. */
  slot: Rectangle | undefined;
  /** The page that has brought the window into fullscreen. */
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
    // Plain windows have all events of browser windows, also those that aren't declared for them.
    const events = window as BrowserWindow;
    // A page's own event comes in the same turn, or sooner.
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

  /** The view that holds and crops the tabs of a three-layer window. */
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

  /** Shows the tab in its place. Without a living one the window shows none. */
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
      // Only now: popups of a view that is sized outside a window open in the wrong place.
      placeTab(tab, slot);
      this.hideShown(tab);
    }
    return tab.snapshot;
  }

  hideShown(spared?: WcvTabEntry): void {
    for (const tab of this.tabs) if (tab.visible && tab !== spared) hideTab(tab);
    if (!spared) this.layOut();
  }

  /** Forgets what the window's page wanted to see, and hides what it sees. */
  reset(): void {
    this.resetEpoch++;
    this.requestedKey = undefined;
    this.hideShown();
    this.registry.evictHiddenIfNeeded();
  }

  /** A key that the page gave up. */
  forgetRequest(tabKey: string): void {
    if (this.requestedKey === tabKey) this.requestedKey = undefined;
  }

  takeScreen(tab: WcvTabEntry): void {
    this.#screenOwner = tab;
    this.#noteLoan(!this.#wasFullScreen);
  }

  /** The window leaves with the page, unless it was in fullscreen before. */
  giveScreenBack(tab: WcvTabEntry): void {
    if (this.#screenOwner !== tab) return;
    this.#screenOwner = undefined;
    this.#noteLoan(false);
    if (!this.#wasFullScreen && !this.window.isDestroyed()) this.window.setFullScreen(false);
  }

  /** Three-layer windows: lays out the clip and the tabs in it anew. */
  layOut(bypassRatchet = false): void {
    if (!this.window.isDestroyed() && this.clip) layOutClip(this, this.clip, bypassRatchet);
  }

  /** What the window shows of its tabs has changed. */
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

  /** The size of a tab in the clip. One that has none gets that of the window's last one. */
  sizeFor(wanted?: Size): Size {
    const known = [wanted, this.slot].find(hasArea);
    if (known) return { width: known.width, height: known.height };
    const { width, height } = DEFAULT_HIDDEN_WCV_BOUNDS;
    // As high as the window, since an agent's step may keep the size while the tab is shown.
    return { width, height: Math.max(height, this.contentSize[1] ?? 0) };
  }

  /** The window must not open in fullscreen next time because of a page. */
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
