/**
 * Presses, moves, wheel and pinches that the catcher has received. The Hub page is asked about each press:
 * if it covers the tab there, the press is repeated in the Hub page, else the tab gets it.
 */
import type { Protocol } from 'devtools-protocol';
import type { MouseInputEvent, Point } from 'electron';
import { within } from '../../util/within.ts';
import { type CatcherPoint, type DragButton, OUTSIDE, toWindowDip } from './catcherPoints.ts';
import { modifierNames } from './inputModifiers.ts';
import type { PinchGesture } from './pinch.ts';
import type { WcvCdpMouseParams } from './protocolInput.ts';
import type { StackedTab } from './stackedTab.ts';
import type { TabDocument } from './tabDocument.ts';
import type { WindowCatcher } from './windowCatcher.ts';

/** Timeout for the page's answer to one mouse event. */
const PRESS_OP_TIMEOUT_MS = 100;

export interface CatcherPointerDown extends CatcherPoint {
  pressId: number;
  button: DragButton | 'back' | 'forward';
  rawButton: number;
  clickCount: number;
}

export interface CatcherPointerMove extends CatcherPoint {
  /**
   * Null for a move without a button that the catcher knows of. Such a move is a hover.
   */
  pressId: number | null;
  isDragging: boolean;
  button: DragButton | 'none';
}

export interface CatcherPointerUp extends CatcherPoint {
  pressId: number;
  button: DragButton;
  clickCount: number;
  outOfBounds: boolean;
}

export interface CatcherWheel extends CatcherPoint {
  deltaX: number;
  deltaY: number;
}

/** A mouse button that went down over a tab. */
export interface CatcherPress {
  document: TabDocument;
  button: DragButton;
  originPt: Point;
  lastPt: Point;
  lastModifiers: number;
  /**
   * Set once the press is passed on to the tab or the Hub page. Until then no page knows of it, so
   * none needs a release.
   */
  accepted: boolean;
  /** The user has released the button. The page may not have been told yet. */
  release?: CatcherPointerUp;
  /** The press was meant for the Hub page and is repeated there. */
  hubReplay?: HubReplay;
  /** The page began to drag something with this press. */
  interceptedDrag?: InterceptedDrag;
}

/**
 * `originDip` is where the tab was at the press. Later moves and the release are converted with it
 * too, so all steps of a press share one origin even if the tab moves. `skip` holds tabs whose
 * popups are dismissed already.
 */
interface HubReplay {
  originDip: Point;
  lastDip: Point;
  skip?: Set<StackedTab>;
}

export interface InterceptedDrag {
  data: Protocol.Input.DragData;
  /**
   * Whether the page has been sent the start of the drag. If not, the drop has to send it first.
   */
  entered: boolean;
}

/**
 * A press enters the map as soon as it arrives, but pages are told of it step by step in the
 * catcher's chain. Code in the chain therefore checks again whether its press is still in the map.
 */
export class CatcherPresses {
  readonly #catcher: WindowCatcher;
  /** Presses by the ids that the catcher's page gives them. After a reload it counts from 1 again. */
  readonly #held = new Map<number, CatcherPress>();

  constructor(catcher: WindowCatcher) {
    this.#catcher = catcher;
  }

  get isEmpty(): boolean {
    return this.#held.size === 0;
  }

  /**
   * A press on a tab stops counting when the user lets go, even if its page hasn't been told. One
   * repeated in the Hub page counts until it is removed from the map, as the catcher must stay
   * until then.
   */
  get areHeld(): boolean {
    return this.#held.values().some((press) => !press.release || press.hubReplay !== undefined);
  }

  /** Whether the presses can be dropped without a page missing anything. */
  get canBeCut(): boolean {
    // Also true without any presses. One that is still down, not yet passed on, repeated in the
    // Hub page or dragging something must run to its end.
    return this.#held
      .values()
      .every(
        (press) => press.release && press.accepted && !press.hubReplay && !press.interceptedDrag,
      );
  }

  on(document: TabDocument): CatcherPress | undefined {
    return this.#held.values().find((press) => !press.hubReplay && press.document === document);
  }

  async down(down: CatcherPointerDown): Promise<void> {
    const catcher = this.#catcher;
    const target = catcher.target(true);
    if (!target) return;
    const { slot } = target;
    const { document } = target.tab;
    const { pressId, x, y, modifiers, button } = down;
    const point = toWindowDip(slot, { x, y });
    catcher.cursor = point;
    // A move or leave put off earlier is outdated by the press.
    catcher.deferred = undefined;
    document.hover.cancel();

    const isLive = catcher.liveness();
    // The back and forward buttons navigate once, so there is no press to keep and no release to
    // wait for.
    const press: CatcherPress | undefined =
      button === 'back' || button === 'forward'
        ? undefined
        : {
            document,
            button,
            originPt: { x, y },
            lastPt: { x, y },
            lastModifiers: modifiers,
            accepted: false,
          };
    // Stored before the answer is there: a quick release has to find the press, and other input
    // must see that a button is held.
    if (press) this.#held.set(pressId, press);
    // Asked before the press has its turn in the chain, so that the answer has come by then.
    const probe = catcher.probePress(point);
    await catcher.chain.add(async () => {
      // Undefined means that the question was voided or couldn't be asked, and then neither page
      // gets the press.
      const isHole = await probe;
      if (isHole === undefined || !isLive()) this.#forget(pressId, press);
      else if (isHole) await this.#pressTab(down, document, press);
      else this.#pressHubPage(down, slot, press);
    });
  }

  move({ pressId, isDragging, x, y, modifiers }: CatcherPointerMove): void {
    const catcher = this.#catcher;
    const move = { x, y, modifiers };
    if (!isDragging || pressId === null) {
      // While the chain is busy only the latest hover is kept, in `deferred`, so that it doesn't
      // overtake a press or release.
      if (catcher.isShown && !catcher.isIdle) catcher.deferred = move;
      else catcher.hover(move);
      return;
    }
    const press = this.#held.get(pressId);
    // Moves after the release don't belong to the press any more, even if the chain hasn't got to
    // the release yet.
    if (!press || press.release) return;
    catcher.notePointer({ x, y });
    void catcher.chain.add(async () => {
      // Decided only when the step's turn comes: before that the press itself may still be waiting
      // to learn which page gets it.
      if (!press.hubReplay) await this.#dragOnTab(pressId, press, move);
      else if (this.#held.get(pressId) === press) {
        this.#moveOnHubPage(press.button, press.hubReplay, move);
      }
    }, press);
  }

  async up(release: CatcherPointerUp): Promise<void> {
    const catcher = this.#catcher;
    const { pressId, x, y, outOfBounds } = release;
    const press = catcher.isLive ? this.#held.get(pressId) : undefined;
    if (!press || press.release) return;
    // Noted at once, ahead of the chain. From now on a second release is ignored, and moves of
    // this press are too.
    press.release = release;
    if (!outOfBounds) catcher.notePointer({ x, y });
    const isLive = catcher.liveness();
    await catcher.chain.add(async () => {
      // Both values are read before #forget, since they depend on the press being in the map. It
      // is removed before the page is told, so release() can't send a second release meanwhile.
      const wasHeld = press.accepted && this.#held.get(pressId) === press;
      const isOnTab = this.#isOnTab(pressId, press);
      this.#forget(pressId, press);
      if (press.hubReplay) {
        if (wasHeld) this.#releaseOnHubPage(press.hubReplay, release);
        return;
      }
      if (isOnTab) await this.#releaseOnTab(press, release, isLive);
      // The button was released outside, so the pointer can't be assumed to be over the tab any
      // longer.
      if (outOfBounds && wasHeld && isLive()) this.#forgetHole();
    });
  }

  /** Gives the tab a click that the Hub page got, as it was too busy to report the pointer in time. */
  async deliverMissedClick(at: Point, clickCount: number): Promise<void> {
    const tab = this.#catcher.eligibleTab();
    const slot = tab?.entry.boundsDip;
    if (!tab || !slot || this.areHeld) return;
    // From the window to the tab: a click at (340, 210) with the tab at (300, 80) becomes (40,
    // 130). A click beside the tab is dropped.
    const point = { x: at.x - slot.x, y: at.y - slot.y, modifiers: 0 };
    if (point.x < 0 || point.y < 0 || point.x >= slot.width || point.y >= slot.height) return;
    tab.focus();
    const click = { ...point, button: 'left', clickCount } as const;
    await this.#mouse(tab, { type: 'mousePressed', ...click });
    await this.#mouse(tab, { type: 'mouseReleased', ...click });
  }

  leave(): void {
    const catcher = this.#catcher;
    // A leave during a press that must run to its end is put off, since leaving the tab now would
    // break that press off.
    if (!catcher.canPreempt) {
      catcher.deferred = 'leave';
      return;
    }
    catcher.notePointerElsewhere();
    catcher.leaveTab();
  }

  wheel({ x, y, deltaX, deltaY, modifiers }: CatcherWheel): void {
    const tab = this.#takeTab();
    if (tab) this.#mouse(tab, { type: 'mouseWheel', x, y, deltaX, deltaY, modifiers });
  }

  pinch({ x, y, scaleFactor }: PinchGesture): void {
    void this.#takeTab()?.document.pinches.pinch({ x, y, scaleFactor });
  }

  /** Releases all pressed buttons in their pages. That is a click only where the user has released them. */
  release(): void {
    const { hub } = this.#catcher.stack;
    // The others haven't reached a page, and a release without a press could confuse it.
    const presses = [...this.#held.values()].filter(({ accepted }) => accepted);
    // Emptied before the releases are sent, so steps still waiting in the chain find their presses
    // gone and do nothing.
    this.#held.clear();
    for (const press of presses) {
      const { document, button, hubReplay, release } = press;
      if (hubReplay && release) this.#replayRelease(hubReplay, release);
      else if (hubReplay) hub?.sendInputEvent({ type: 'mouseUp', ...OUTSIDE, button });
      else if (document.isLive && release) void this.#mouse(document.tab, releaseEvent(release));
      else if (document.isLive) document.tab.input.release(button).catch(() => {});
    }
  }

  /** Removes and returns the presses that drag something. */
  takeDragging(onlyTab?: StackedTab, evenInHub = false) {
    // Presses repeated in the Hub page are left out unless `evenInHub` is set, as when a tab's
    // drags are forgotten altogether.
    const isMeant = ({ document, hubReplay, interceptedDrag }: CatcherPress) =>
      interceptedDrag !== undefined &&
      (evenInHub || !hubReplay) &&
      (!onlyTab || onlyTab === document.tab);
    const taken = [...this.#held].filter(([, press]) => isMeant(press));
    for (const [pressId] of taken) this.#held.delete(pressId);
    return taken.map(([, press]) => press);
  }

  #forget(pressId: number, press?: CatcherPress): void {
    // Compares the press itself, not just the id: after a reload the same id may belong to a newer
    // press.
    if (press && this.#held.get(pressId) === press) this.#held.delete(pressId);
  }

  /** Whether the tab with the press is still the shown one, and has the same document. */
  #isOnTab(pressId: number, press: CatcherPress): boolean {
    const catcher = this.#catcher;
    const isHeld = press.accepted && !press.hubReplay && this.#held.get(pressId) === press;
    return isHeld && catcher.isLive && catcher.eligibleTab()?.document === press.document;
  }

  async #pressTab(
    { pressId, x, y, button, clickCount, modifiers }: CatcherPointerDown,
    document: TabDocument,
    press?: CatcherPress,
  ): Promise<void> {
    const catcher = this.#catcher;
    const { controller } = catcher.stack;
    const tab = catcher.isShown ? catcher.eligibleTab() : undefined;
    // The tab was hidden, closed or loaded anew during the question. The press was aimed at what
    // was there before, so it is dropped.
    if (tab?.document !== document) {
      this.#forget(pressId, press);
      catcher.sync();
      return;
    }
    if (button === 'back' || button === 'forward') {
      const { tabKey } = tab.entry;
      controller.registry.requestRemoteControlRevocation(tabKey);
      controller.navigateGuestHistory(tabKey, button);
      return;
    }
    // The press may have been released or taken away during the question, by release() for
    // example.
    if (!press || this.#held.get(pressId) !== press) return;
    // Set before the event is sent, so that release() also lets go of a button whose press is
    // still on its way.
    press.accepted = true;
    tab.focus();
    await this.#mouse(tab, { type: 'mousePressed', x, y, button, clickCount, modifiers });
  }

  #pressHubPage(
    { pressId, x, y, clickCount, modifiers }: CatcherPointerDown,
    origin: Point,
    press?: CatcherPress,
  ): void {
    const catcher = this.#catcher;
    const { stack } = catcher;
    const { hub } = stack;
    catcher.notePointerElsewhere();
    stack.revokeFocusGrants();
    const skip = catcher.dismissCoveredPopups();
    // Back and forward buttons come here without a press. There is nothing to repeat for them: the
    // catcher just makes way for the Hub page, which gets the focus.
    if (!press || !hub || this.#held.get(pressId) !== press) {
      this.#forget(pressId, press);
      catcher.hide({ noHover: true, skip });
      hub?.focus();
      return;
    }
    const point = toWindowDip(origin, { x, y });
    press.accepted = true;
    // From now on moves and the release of this press go to the Hub page. The catcher stays until
    // then, as it receives them.
    press.hubReplay = { originDip: { x: origin.x, y: origin.y }, lastDip: point, skip };
    hub.focus();
    hub.sendInputEvent({
      type: 'mouseDown',
      ...point,
      button: press.button,
      clickCount,
      ...withModifiers(modifiers),
    });
  }

  #moveOnHubPage(button: DragButton, replay: HubReplay, { x, y, modifiers }: CatcherPoint): void {
    const { originDip, lastDip } = replay;
    const point = toWindowDip(originDip, { x, y });
    replay.lastDip = point;
    this.#catcher.stack.hub?.sendInputEvent({
      type: 'mouseMove',
      ...point,
      button,
      movementX: point.x - lastDip.x,
      movementY: point.y - lastDip.y,
      modifiers: [...modifierNames(modifiers), `${button}buttondown`],
    });
  }

  async #dragOnTab(pressId: number, press: CatcherPress, move: CatcherPoint): Promise<void> {
    if (!this.#isOnTab(pressId, press)) return;
    const { tab } = press.document;
    const { x, y, modifiers } = move;
    // Kept for CatcherDrags, which cancels a drag at the last position.
    press.lastPt = { x, y };
    press.lastModifiers = modifiers;
    // Once something is dragged, the page gets drag events in place of mouse moves.
    if (!press.interceptedDrag) {
      await this.#mouse(tab, { type: 'mouseMoved', ...move, button: press.button });
    }
    // This very move may have begun a drag.
    const drag: InterceptedDrag | undefined = press.interceptedDrag;
    // The wait for the mouse move may have outlasted the tab or the press.
    if (!drag || !this.#isOnTab(pressId, press)) return;
    // Set before the events go out, so the release that follows in the chain drops at once and
    // doesn't enter again.
    drag.entered = true;
    const isLive = () => press.interceptedDrag === drag && this.#isOnTab(pressId, press);
    await this.#catcher.drags.enter(tab, { ...move, data: drag.data }, isLive);
  }

  #releaseOnHubPage(replay: HubReplay, release: CatcherPointerUp): void {
    this.#replayRelease(replay, release);
    this.#forgetHole();
    // With another button still held the catcher stays, and the last release hides it. `skip`
    // spares tabs whose popups the press has dismissed already.
    if (!this.areHeld) this.#catcher.hide({ noHover: true, skip: replay.skip });
  }

  #replayRelease(
    { originDip }: HubReplay,
    { x, y, button, clickCount, modifiers }: CatcherPointerUp,
  ): void {
    const point = toWindowDip(originDip, { x, y });
    this.#catcher.stack.hub?.sendInputEvent({
      type: 'mouseUp',
      ...point,
      button,
      clickCount,
      ...withModifiers(modifiers),
    });
  }

  async #releaseOnTab(
    press: CatcherPress,
    release: CatcherPointerUp,
    isLive: () => boolean,
  ): Promise<void> {
    // The page has handed the press over to a drag, so its end is a drop or a cancellation, not a
    // mouse release.
    if (press.interceptedDrag) {
      await this.#catcher.drags.end(press, press.interceptedDrag, release, isLive);
    } else {
      await this.#mouse(press.document.tab, releaseEvent(release));
    }
  }

  #forgetHole(): void {
    this.#catcher.notePointerElsewhere();
    // A move put off during the press would otherwise still be sent to the tab as a hover.
    this.#catcher.deferred = undefined;
  }

  /** The tab below the pointer, unless a button is held. Ends a remote viewer's control of it. */
  #takeTab(): StackedTab | undefined {
    const tab = this.#catcher.target()?.tab;
    // Wheel and pinch are dropped while a button is held.
    if (!tab || this.areHeld) return undefined;
    tab.controller.registry.requestRemoteControlRevocation(tab.entry.tabKey);
    return tab;
  }

  /** Sends a mouse event. Never rejects, and doesn't wait long for the page. */
  async #mouse({ input }: StackedTab, event: WcvCdpMouseParams): Promise<void> {
    // Positions outside the tab are allowed, since a press that began on it may be dragged and
    // released beyond its edge.
    const sent = input.mouse(event, { allowOutOfBounds: true });
    await within(PRESS_OP_TIMEOUT_MS, sent).catch(() => {});
  }
}

const releaseEvent = ({ x, y, button, clickCount, modifiers }: CatcherPointerUp) =>
  ({ type: 'mouseReleased', x, y, button, clickCount, modifiers }) as const;

const withModifiers = (mask: number): Pick<MouseInputEvent, 'modifiers'> => {
  const modifiers = modifierNames(mask);
  // Without modifiers the key is left out altogether, so spreading the result adds nothing to the
  // event.
  return modifiers.length > 0 ? { modifiers } : {};
};
