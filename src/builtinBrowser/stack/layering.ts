/**
 * A shown tab lies above the Hub view and gets the user's input, unless something blocks it: then it lies
 * below and shows through the transparent Hub page. No caller sets a layer. Whatever changes one of the
 * reasons calls `reconcileWindow`, which works the layers out again.
 */
import type { View } from 'electron';
import { getHubClipView, getHubView } from '../../windows/registry.ts';
import { setHubSurfaceTransparent } from '../../windows/surfaces.ts';
import { placeAt } from '../viewTree.ts';
import type { StackedTab, ZOrder } from './stackedTab.ts';
import type { WindowStack } from './windowStack.ts';

/** Puts the window's views into the order that follows from its tabs' state, and tells the pages. */
export function layerTabs(stack: WindowStack, reason: string): void {
  new Layering(stack, reason).run();
}

/** One pass over a window's tabs, and what it gathers on the way. */
class Layering {
  readonly #stack: WindowStack;
  readonly #reason: string;
  readonly #hasClip: boolean;
  readonly #hasCatcher: boolean;
  /** The Hub view must be transparent for a tab below it. */
  #showsThrough = false;
  /** The layer of the clip view in a window without a catcher. */
  #clipOrder: ZOrder = 0;
  #hasElevatedFullscreen = false;
  /** A tab has lost the focus, which goes to the Hub page unless another tab has it. */
  #revokesFocus = false;
  /** Tabs whose popups have been closed already. */
  readonly #dismissed = new Set<StackedTab>();

  constructor(stack: WindowStack, reason: string) {
    this.#stack = stack;
    this.#reason = reason;
    this.#hasClip = stack.hasClip;
    this.#hasCatcher = stack.catcher !== undefined;
  }

  run(): void {
    const stack = this.#stack;
    const { window } = stack;
    for (const tab of stack.tabs) {
      if (tab.entry.visible) this.#settleShown(tab);
      else this.#settleHidden(tab);
    }
    // Before the focus moves, as a hidden view can't take it.
    stack.hideHub(this.#hasElevatedFullscreen);
    if (this.#revokesFocus && !stack.focusedTab) stack.focusHub();
    const clipView = getHubClipView(window);
    if (clipView) this.#placeBesideHubView(clipView, this.#clipOrder);
    setHubSurfaceTransparent(window, this.#showsThrough);
    stack.syncCatcher(this.#dismissed);
    stack.catcher?.syncCursor();
  }

  #settleHidden(tab: StackedTab): void {
    this.#takeFocusGrant(tab);
    this.#changeZOrder(tab, 0);
    this.#syncPage(tab);
  }

  #settleShown(tab: StackedTab): void {
    const { entry, hasFocusGrant } = tab;
    const isCrashedInClip = entry.crashed && this.#hasClip;
    if (!this.#hasClip || entry.hasClipSurface) this.#showsThrough = true;
    if (this.#hasClip && !entry.reveal.isRevealed) this.#takeFocusGrant(tab);

    const zOrder = tab.isBlocked ? 0 : 1;
    if (zOrder === 1 && this.#hasClip && !this.#hasCatcher) this.#clipOrder = 1;
    if (zOrder === 1 && this.#hasCatcher && entry.htmlFullscreen) {
      this.#hasElevatedFullscreen = true;
    }
    const { hasKeyboard } = entry;
    if (!this.#hasClip) this.#placeBesideHubView(entry.view, zOrder);
    // Moving the view takes it out of the window for a moment, which costs it the focus.
    if (hasKeyboard && !entry.guest.isFocused()) tab.handFocusBack();
    const wasLowered = this.#changeZOrder(tab, zOrder) && zOrder === 0;
    this.#syncPage(tab);
    // Leaving fullscreen reconciles this window once more, within the call.
    if (zOrder === 0) tab.controller.registry.exitHtmlFullscreen(entry.tabKey);
    if (wasLowered && !isCrashedInClip) {
      tab.dismissPopups(() => tab.zOrder === 0);
      this.#dismissed.add(tab);
    }
    if (isCrashedInClip && hasFocusGrant && zOrder === 0) this.#revokesFocus = true;
  }

  /** Brings the page's own settings in line with its tab's layer. */
  #syncPage(tab: StackedTab): void {
    tab.syncMenuShortcuts();
    tab.popups.sync();
    const hasFocusEmulation = tab.session.focusEmulation.state;
    if (this.#hasClip || hasFocusEmulation || tab.isStreamed) tab.syncFocusEmulation();
    tab.viewport.sync().catch(() => {});
  }

  #takeFocusGrant(tab: StackedTab): void {
    if (this.#hasCatcher && tab.hasFocusGrant && !this.#revokesFocus) {
      this.#revokesFocus = tab.mustBlurNow();
    }
    tab.hasFocusGrant = false;
  }

  /** Returns whether the layer has changed. */
  #changeZOrder(tab: StackedTab, zOrder: ZOrder): boolean {
    if (tab.zOrder === zOrder) return false;
    tab.zOrder = zOrder;
    tab.sendZOrder(zOrder, this.#reason);
    return true;
  }

  /** Moves the view directly above or below the Hub view, unless it is on that side already. */
  #placeBesideHubView(view: View, zOrder: ZOrder): void {
    const { window } = this.#stack;
    const { contentView } = window;
    const { children } = contentView;
    const hubView = getHubView(window);
    const hubIndex = hubView ? children.indexOf(hubView) : -1;
    if (hubIndex < 0) return;
    const index = children.indexOf(view);
    const isBelow = index >= 0 && index < hubIndex;
    if (index >= 0 && isBelow === (zOrder === 0)) return;
    placeAt(contentView, view, (isBelow ? hubIndex - 1 : hubIndex) + zOrder);
  }
}
