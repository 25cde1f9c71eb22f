/**
 * The catcher is a see-through page on top of a three-layer window. It is shown, and gets the pointer's
 * events, while the pointer is over a tab that nothing of the Hub page covers there, and while a button
 * pressed there is held. Else the Hub page gets them. A "hole" is such an uncovered part of a tab.
 */
import type { Point, Rectangle, View, WebContents } from 'electron';
import {
  getHubCatcherView,
  getHubClipView,
  getHubView,
  type HubWindow,
} from '../../windows/registry.ts';
import { placeAt } from '../viewTree.ts';
import { CatcherDrags } from './catcherDrags.ts';
import { type CatcherPoint, OUTSIDE, toDip, toWindowDip } from './catcherPoints.ts';
import { CatcherPresses } from './catcherPresses.ts';
import { PressChain } from './pressChain.ts';
import type { StackedTab } from './stackedTab.ts';
import type { WindowStack } from './windowStack.ts';

const RESET_DRAG_CHANNEL = 'wcv:catcher-reset-drag';
const SET_CURSOR_CHANNEL = 'wcv:catcher-set-cursor';
const PROBE_CHANNEL = 'wcv:hub-probe-point';

const HOVER_PROBE_TIMEOUT_MS = 1000;
/** Timeout for the Hub page's answer about a press, which must not feel late. Then the last answer counts. */
const PRESS_PROBE_TIMEOUT_MS = 12;

/** The Hub page's report on the pointer. `isHole`: the tab is uncovered there. */
export interface HubCursorHoleState {
  dipX: number;
  dipY: number;
  isHole: boolean;
  reason?: 'pointermove' | 'stationary-overlay' | 'dragover';
}

/** A question to the Hub page: is the tab uncovered at this point? */
interface Probe {
  isDown: boolean;
  onSettle(isHole: boolean | undefined, fromHubPage: boolean): void;
}

interface HideOptions {
  noIpc?: boolean;
  noHover?: boolean;
  /** Tabs whose popups have been closed already. */
  skip?: Set<StackedTab>;
}

export class WindowCatcher {
  readonly stack: WindowStack;
  readonly #page: WebContents;
  readonly presses = new CatcherPresses(this);
  readonly drags = new CatcherDrags(this);
  readonly chain = new PressChain(() => this.#catchUp());

  /** The pointer's last known position in the window. */
  cursor?: Point;
  /** The pointer's last move, or its leaving, that came during a press and waits for its end. */
  deferred?: CatcherPoint | 'leave';
  /** Whether the pointer is over an uncovered part of the tab, by the Hub page's last answer. */
  #isOverTab = false;
  /** The tab that the shown catcher covers, and its bounds. Undefined while the catcher is hidden. */
  #cover?: { slot: Rectangle; tab: StackedTab };
  #shownCursor = 'default';

  /** Counted up when all work under way becomes void. */
  #epoch = 0;
  #lastProbe = 0;
  /** Request id of the newest answer. Older ones that come later are ignored. */
  #latestAnswer = 0;
  readonly #probes = new Map<number, Probe>();
  #hoverProbe?: number;
  #queuedHover?: Point;
  /** The Hub page must be asked about the resting pointer, which causes no events. */
  #needsRecovery = false;
  #recovery?: { requestId: number; point: Point };

  constructor(stack: WindowStack, page: WebContents) {
    this.stack = stack;
    this.#page = page;
    // A reload has reset the cursor of the catcher's page.
    page.on('dom-ready', () => this.syncCursor(true));
    page.on('did-finish-load', () => this.sync());
    page.on('render-process-gone', (_event, { reason }) => this.#crashed(reason));
  }

  /** Whether the window still has this catcher. */
  get isLive(): boolean {
    return this.stack.catcher === this;
  }

  get isShown(): boolean {
    return this.#cover !== undefined;
  }

  covers(tab: StackedTab): boolean {
    return this.#cover?.tab === tab;
  }

  /** Returns a function that tells whether work begun now still counts. */
  liveness(): () => boolean {
    const epoch = this.#epoch;
    return () => this.#epoch === epoch && !this.stack.window.isDestroyed();
  }

  /** The tab that the catcher may cover. */
  eligibleTab(): StackedTab | undefined {
    const tab = this.stack.tabs.find(({ entry }) => entry.reveal.isRevealed);
    const { htmlFullscreen, boundsDip } = tab?.entry ?? {};
    if (!boundsDip || htmlFullscreen || boundsDip.width <= 0 || boundsDip.height <= 0) {
      return undefined;
    }
    return tab?.isBlocked ? undefined : tab;
  }

  /** The tab below the shown catcher. With `sync` the catcher first follows a tab that has moved. */
  target(sync = false): { tab: StackedTab; slot: Rectangle } | undefined {
    if (!this.isShown || !this.isLive) return undefined;
    const tab = this.eligibleTab();
    const isCovered = tab !== undefined && this.covers(tab);
    const hasMoved = sync && !isSameRectangle(tab?.entry.boundsDip, this.#cover?.slot);
    if (!isCovered || hasMoved) this.sync();
    const slot = this.#cover?.slot;
    return isCovered && slot ? { tab, slot } : undefined;
  }

  /** Notes the pointer's position, which is given relative to the catcher. */
  notePointer(point: Point): void {
    if (this.#cover) this.cursor = toWindowDip(this.#cover.slot, point);
  }

  /** Shows, moves or hides the catcher. `skip` holds tabs whose popups have been closed already. */
  sync(skip?: Set<StackedTab>, noHover = false): void {
    const { window } = this.stack;
    const view = getHubCatcherView(window);
    if (!this.isLive || !view) return;
    const tab = this.#page.isDestroyed() ? undefined : this.eligibleTab();
    const slot = tab?.entry.boundsDip;
    const isAttached = window.contentView.children.includes(view);
    const isCovered = tab !== undefined && this.covers(tab);
    const isElsewhere = !this.#isOverTab && !this.presses.areHeld;
    if (!tab || !slot || isElsewhere || (this.isShown && !isCovered)) {
      if (this.isShown) {
        // The pointer may rest over the next tab. Without a move the Hub page wouldn't report that.
        if (!isCovered) this.#needsRecovery = true;
        this.hide({ skip });
      }
      if (slot && isAttached) this.#findPointer(slot);
      return;
    }
    if (!isAttached) {
      if (!this.isShown) return;
      this.#needsRecovery = true;
      this.hide({ noIpc: true, skip });
      return;
    }

    placeOnTop(window, view);
    // The window hides the catcher's view itself, for example when its page crashes.
    if (!view.getVisible()) this.#cover = undefined;
    const wasShown = this.isShown;
    if (!isSameRectangle(slot, this.#cover?.slot)) view.setBounds(slot);
    this.#cover = { slot: { ...slot }, tab };
    if (wasShown) return;
    view.setVisible(true);
    if (!noHover && !this.drags.isFromOutside) this.#hoverAtCursor();
  }

  hide({ noIpc, noHover, skip }: HideOptions = {}): void {
    const { window } = this.stack;
    const tab = this.#cover?.tab;
    this.#isOverTab = false;
    this.#cover = undefined;
    this.abort();
    if (!tab) return;

    if (!window.isDestroyed()) getHubCatcherView(window)?.setVisible(false);
    if (!noIpc) this.resetDrag();
    const { document, entry } = tab;
    if (noHover) document.hover.cancel();
    if (!document.isLive) {
      tab.pendingLeaveBlur = false;
      return;
    }
    const handBack = () => this.#handKeyboardBack(tab);
    if (noHover || entry.htmlFullscreen) handBack();
    else void document.hover.move({ ...OUTSIDE, modifiers: 0 }, true).then(handBack);
    if (!skip?.has(tab)) tab.dismissPopups(() => !this.isShown);
  }

  /** Tells the catcher's page that no press or drag goes on any more. */
  resetDrag(): void {
    if (!this.#page.isDestroyed()) this.#page.send(RESET_DRAG_CHANNEL);
  }

  /** Closes the popups of the covered tab. Returns that tab, so that callers don't do it again. */
  dismissCoveredPopups(): Set<StackedTab> | undefined {
    const tab = this.#cover?.tab;
    if (!tab?.document.isLive) return undefined;
    tab.dismissPopups(() => !this.isShown || !this.#isOverTab);
    return new Set([tab]);
  }

  /** The Hub page reports the pointer, which it has while the catcher is hidden. */
  handleHubCursor({ dipX, dipY, isHole, reason }: HubCursorHoleState): void {
    // Until the pointer was once over a hole, its position is of no use.
    if (!isHole && !this.cursor) return;
    const wasShown = this.isShown;
    const noHover = reason === 'dragover' || this.drags.isFromOutside;
    this.cursor = { x: toDip(dipX), y: toDip(dipY) };
    this.#latestAnswer = this.#lastProbe;
    this.#isOverTab = isHole;
    this.forgetRecovery();
    if (!isHole) {
      if (this.canPreempt) this.leaveTab();
      return;
    }
    if (this.deferred === 'leave') this.deferred = undefined;
    this.sync(undefined, noHover);
    if (!noHover && wasShown && this.isIdle) this.#hoverAtCursor();
  }

  /** Notes that the pointer isn't over the tab. */
  notePointerElsewhere(): void {
    this.#isOverTab = false;
    this.forgetRecovery();
  }

  /** The pointer has left the tab: ends presses and drags there, and hides the catcher. */
  leaveTab(): void {
    if (!this.isIdle || this.drags.isFromOutside) this.#endPresses();
    this.sync();
  }

  /** Passes a move of the pointer on to the tab. */
  hover({ x, y, modifiers }: CatcherPoint): void {
    const target = this.target(true);
    if (!target) return;
    this.notePointer({ x, y });
    void target.tab.document.hover.move({ x, y, modifiers });
    this.probeHover();
  }

  /** Asks the Hub page whether the tab is still uncovered at the pointer, one question at a time. */
  probeHover(point = this.cursor): void {
    if (!point) return;
    if (this.#hoverProbe !== undefined) {
      this.#queuedHover = point;
      return;
    }
    this.#queuedHover = undefined;
    const isLive = this.liveness();
    this.#hoverProbe = this.#ask(point, HOVER_PROBE_TIMEOUT_MS, (isHole) => {
      if (!isLive()) return;
      const next = this.#queuedHover;
      this.#queuedHover = undefined;
      if (isHole === undefined) return;
      if (!this.#isOverTab) {
        if (this.canPreempt) this.leaveTab();
      } else if (next && this.isShown) {
        this.probeHover(next);
      }
    });
  }

  /** Whether the tab is uncovered at the point. Undefined if the press has become void. */
  probePress(point: Point): Promise<boolean | undefined> {
    return new Promise((resolve) => {
      const asked = this.#ask(point, PRESS_PROBE_TIMEOUT_MS, resolve, true);
      if (asked === undefined) resolve(undefined);
    });
  }

  handleProbeResponse({ requestId, isHole }: { requestId: number; isHole: boolean }): void {
    const probe = this.#probes.get(requestId);
    if (probe) {
      if (!isHole) this.forgetRecovery();
      probe.onSettle(isHole, true);
      return;
    }
    const recovery = this.#recovery;
    if (recovery?.requestId !== requestId) return;
    this.#recovery = undefined;
    this.#applyAnswer(requestId, isHole);
    if (!isHole) {
      this.#needsRecovery = false;
      return;
    }
    this.cursor = recovery.point;
    if (this.isIdle) this.sync();
  }

  /** The Hub view was hidden and missed all moves: the next sync asks it about the pointer. */
  expectRestingPointer(): void {
    this.cursor = this.stack.pointer ?? this.cursor;
    this.#needsRecovery = true;
  }

  forgetRecovery(): void {
    this.#needsRecovery = false;
    this.#recovery = undefined;
  }

  /** Whether the pending presses can be dropped without a page missing one. */
  get canPreempt(): boolean {
    return !this.#probes.values().some(({ isDown }) => isDown) && this.presses.canBeCut;
  }

  /** Gives the catcher's page the cursor of the shown tab. */
  syncCursor(force = false): void {
    if (!this.isLive || this.#page.isDestroyed()) return;
    const { tabs } = this.stack;
    const active = tabs.findLast(({ entry }) => entry.reveal.isRevealed);
    // A tab that isn't shown gets a new cursor from the engine when it is shown again.
    for (const tab of tabs) if (tab !== active) tab.cursor = 'default';
    const cursor = active?.cursor ?? 'default';
    const shown = this.#shownCursor;
    this.#shownCursor = cursor;
    if (force || cursor !== shown) this.#page.send(SET_CURSOR_CHANNEL, cursor);
  }

  get isIdle(): boolean {
    return this.chain.isEmpty && this.presses.isEmpty;
  }

  #hoverAtCursor(): void {
    if (!this.#cover || !this.cursor) return;
    const { slot, tab } = this.#cover;
    const { x, y } = this.cursor;
    void tab.document.hover.move({ x: x - slot.x, y: y - slot.y, modifiers: 0 });
  }

  /** Catches up on the moves that came during a press. */
  #catchUp(): void {
    if (!this.isIdle || !this.isLive) return;
    const { deferred } = this;
    this.deferred = undefined;
    if (deferred === 'leave') this.notePointerElsewhere();
    if (!this.#isOverTab) this.sync();
    else if (typeof deferred === 'object') this.hover(deferred);
    else if (!this.isShown) this.sync();
  }

  /** Ends all presses, drags and questions under way. */
  abort(): void {
    this.#epoch++;
    this.#hoverProbe = undefined;
    this.#queuedHover = undefined;
    this.#recovery = undefined;
    this.deferred = undefined;
    this.#latestAnswer = this.#lastProbe;
    this.#endPresses();
    for (const probe of [...this.#probes.values()]) probe.onSettle(undefined, false);
  }

  #endPresses(): void {
    this.chain.reset();
    this.drags.cancel();
    this.presses.release();
  }

  /** Asks the Hub page once about a pointer that rests within the slot. */
  #findPointer(slot: Rectangle): void {
    if (!this.#needsRecovery || !this.isIdle) return;
    this.#needsRecovery = false;
    const point = this.stack.pointer ?? this.cursor;
    const { hub } = this.stack;
    if (!point || !hub || !contains(slot, point)) return;
    const requestId = ++this.#lastProbe;
    this.#recovery = { requestId, point };
    hub.send(PROBE_CHANNEL, { requestId, dipX: point.x, dipY: point.y });
  }

  /**
   * Asks the Hub page whether the tab is uncovered at the point. Returns the request's id, or undefined if
   * there is no one to ask. For a press the last answer counts when none comes in time.
   */
  #ask(
    point: Point,
    timeoutMs: number,
    onDone: (isHole: boolean | undefined) => void,
    isDown = false,
  ): number | undefined {
    const { hub } = this.stack;
    if (!this.isShown || !hub) return undefined;
    const isLive = this.liveness();
    const requestId = ++this.#lastProbe;
    const onSettle = (answer: boolean | undefined, fromHubPage: boolean) => {
      if (!this.#probes.delete(requestId)) return;
      clearTimeout(timer);
      if (this.#hoverProbe === requestId) this.#hoverProbe = undefined;
      const isHole = isLive() ? answer : undefined;
      if (fromHubPage && isHole !== undefined) this.#applyAnswer(requestId, isHole);
      onDone(isHole);
    };
    const timer = setTimeout(
      () => onSettle(isDown ? this.#isOverTab : undefined, false),
      timeoutMs,
    );
    this.#probes.set(requestId, { isDown, onSettle });
    hub.send(PROBE_CHANNEL, { requestId, dipX: point.x, dipY: point.y });
    return requestId;
  }

  #applyAnswer(requestId: number, isHole: boolean): void {
    if (requestId < this.#latestAnswer) return;
    this.#latestAnswer = requestId;
    this.#isOverTab = isHole;
  }

  #crashed(reason: string): void {
    const { controller, window } = this.stack;
    if (reason === 'clean-exit' || window.isDestroyed()) return;
    // After too many crashes the window removes its catcher. Its own listener has run before this one.
    const isGivenUp = getHubCatcherView(window) === null;
    if (this.isShown && !isGivenUp) this.#needsRecovery = true;
    this.hide({ noIpc: true });
    if (isGivenUp) controller.reconcileWindow(window, 'catcher-exhausted');
  }

  /** Moves the focus from the tab to the Hub page, if that had to wait until the catcher was hidden. */
  #handKeyboardBack(tab: StackedTab): void {
    const { hub, focusedTab, window } = this.stack;
    if (!tab.pendingLeaveBlur) return;
    tab.pendingLeaveBlur = false;
    if (!tab.isLive) return;
    if (hub && !hub.isFocused() && !focusedTab) {
      // Only a page that has the focus can lose it.
      if (window.isFocused()) tab.entry.guest.focus();
      this.stack.focusHub();
    }
    tab.syncFocusEmulation();
  }
}

const isSameRectangle = (a?: Rectangle, b?: Rectangle): boolean =>
  a?.x === b?.x && a?.y === b?.y && a?.width === b?.width && a?.height === b?.height;

const contains = ({ x, y, width, height }: Rectangle, point: Point): boolean =>
  point.x >= x && point.x < x + width && point.y >= y && point.y < y + height;

/** Puts the catcher directly above the tabs and the Hub view. */
function placeOnTop(window: HubWindow, catcher: View): void {
  const { contentView } = window;
  const others = contentView.children.filter((child) => child !== catcher);
  const layers = [getHubClipView(window), getHubView(window)].map((view) =>
    view ? others.indexOf(view) : -1,
  );
  const highest = Math.max(...layers);
  const index = highest < 0 ? others.length : highest + 1;
  if (contentView.children[index] !== catcher) placeAt(contentView, catcher, index);
}
