/**
 * Presses, moves, wheel and pinches that the catcher took. The Hub page says what lies under a press:
 * the bare tab gets it, else it is repeated in the Hub page.
 */
import type { Protocol } from 'devtools-protocol';
import type { MouseInputEvent, Point } from 'electron';
import { within } from '../../util/within.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WindowCatcher } from './catcher.ts';
import {
  type CatcherPoint,
  type DragButton,
  isSameTab,
  type TabRef,
  toWindowDip,
} from './catcherState.ts';
import { modifierNames } from './inputModifiers.ts';
import type { WcvCdpMouseParams } from './protocolInput.ts';
import type { PinchGesture } from './zOrderState.ts';

/** A page that doesn't answer may hold up the pointer only so long. */
const PRESS_OP_TIMEOUT_MS = 100;

export interface CatcherPointerDown extends CatcherPoint {
  pressId: number;
  button: DragButton | 'back' | 'forward';
  rawButton: number;
  clickCount: number;
}

export interface CatcherPointerMove extends CatcherPoint {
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
export interface CatcherPress extends TabRef {
  button: DragButton;
  originPt: Point;
  lastPt: Point;
  lastModifiers: number;
  accepted: boolean;
  upQueued: boolean;
  /** The press was meant for the Hub page and is repeated there. */
  hubReplay?: { originDip: Point; lastDip: Point; skip?: Set<number> };
  /** The page began to drag something with this press. */
  interceptedDrag?: InterceptedDrag;
}

export interface InterceptedDrag {
  data: Protocol.Input.DragData;
  entered: boolean;
}

export class CatcherPresses {
  readonly #catcher: WindowCatcher;
  /** By the catcher's own ids. One that was loaded anew counts from the start. */
  readonly #held = new Map<number, CatcherPress>();

  constructor(catcher: WindowCatcher) {
    this.#catcher = catcher;
  }

  get isEmpty(): boolean {
    return this.#held.size === 0;
  }

  get areHeld(): boolean {
    return this.#held.values().some((press) => !press.upQueued || press.hubReplay !== undefined);
  }

  /** Whether the pages miss nothing when they hear no more of them. */
  get canBeCut(): boolean {
    return this.#held
      .values()
      .every(
        (press) => press.upQueued && press.accepted && !press.hubReplay && !press.interceptedDrag,
      );
  }

  /** The press on the tab as it is now. */
  on(ref: TabRef): CatcherPress | undefined {
    return this.#held.values().find((press) => !press.hubReplay && isSameTab(press, ref));
  }

  async down(down: CatcherPointerDown): Promise<void> {
    const catcher = this.#catcher;
    const { controller } = catcher;
    const target = catcher.target(true);
    if (!target) return;
    const { entry, slot } = target;
    const { pressId, x, y, modifiers, button } = down;
    const point = toWindowDip(slot, { x, y });
    catcher.cursor = point;
    catcher.deferred = undefined;
    controller.cancelQueuedHover(entry.tabKey);

    const isLive = catcher.liveness();
    const ref = controller.refOf(entry);
    const press: CatcherPress | undefined =
      button === 'back' || button === 'forward'
        ? undefined
        : {
            ...ref,
            ...{ button, originPt: { x, y }, lastPt: { x, y }, lastModifiers: modifiers },
            ...{ accepted: false, upQueued: false },
          };
    if (press) this.#held.set(pressId, press);
    // Asked before its turn in the chain, so that the answer is there by then.
    const probe = catcher.probePress(point);
    await catcher.chain.add(async () => {
      const isHole = await probe;
      if (isHole === undefined || !isLive()) this.#forget(pressId, press);
      else if (isHole) await this.#pressTab(down, ref, press);
      else this.#pressHubPage(down, slot, press);
    });
  }

  move({ pressId, isDragging, x, y, modifiers }: CatcherPointerMove): void {
    const catcher = this.#catcher;
    const move = { x, y, modifiers };
    if (!isDragging || pressId === null) {
      if (catcher.isShown && !catcher.isIdle) catcher.deferred = move;
      else catcher.hover(move);
      return;
    }
    const press = this.#held.get(pressId);
    if (!press || press.upQueued) return;
    catcher.notePointer({ x, y });
    void catcher.chain.add(async () => {
      if (!press.hubReplay) await this.#dragOnTab(pressId, press, move);
      else if (this.#held.get(pressId) === press) {
        this.#moveOnHubPage(press.button, press.hubReplay, move);
      }
    });
  }

  async up(release: CatcherPointerUp): Promise<void> {
    const catcher = this.#catcher;
    const { pressId, x, y, outOfBounds } = release;
    const press = catcher.isLive ? this.#held.get(pressId) : undefined;
    if (!press || press.upQueued) return;
    press.upQueued = true;
    if (!outOfBounds) catcher.notePointer({ x, y });
    const isLive = catcher.liveness();
    await catcher.chain.add(async () => {
      const wasHeld = press.accepted && this.#held.get(pressId) === press;
      const entry = this.#tabOf(pressId, press);
      this.#forget(pressId, press);
      if (press.hubReplay) {
        if (wasHeld) this.#releaseOnHubPage(press.hubReplay, release);
        return;
      }
      if (entry) await this.#releaseOnTab(entry, press, release, isLive);
      if (outOfBounds && wasHeld && isLive()) this.#forgetHole();
    });
  }

  leave(): void {
    const catcher = this.#catcher;
    if (!catcher.canPreempt) {
      catcher.deferred = 'leave';
      return;
    }
    catcher.noteElsewhere();
    catcher.leaveTab();
  }

  wheel({ x, y, deltaX, deltaY, modifiers }: CatcherWheel): void {
    const entry = this.#takeTab();
    if (entry) this.#mouse(entry, { type: 'mouseWheel', x, y, deltaX, deltaY, modifiers });
  }

  pinch({ x, y, scaleFactor }: PinchGesture): void {
    const entry = this.#takeTab();
    const { controller } = this.#catcher;
    if (entry) void controller.synthesizePinchGesture(entry.tabKey, { x, y, scaleFactor });
  }

  /** Ends what is pressed, in the pages that know of it. */
  release(): void {
    const { controller, hub } = this.#catcher;
    const presses = [...this.#held.values()].filter(({ accepted }) => accepted);
    this.#held.clear();
    for (const press of presses) {
      const { button, lastPt, hubReplay } = press;
      if (hubReplay) {
        hub?.sendInputEvent({ type: 'mouseUp', ...hubReplay.lastDip, button, clickCount: 0 });
        continue;
      }
      const entry = controller.unchangedTab(press);
      const release = { type: 'mouseReleased', ...lastPt, button, clickCount: 0 } as const;
      if (entry) this.#mouse(entry, release);
    }
  }

  /** Forgets the presses that drag something, and gives them. */
  takeDragging(onlyTab?: Pick<TabRef, 'tabKey' | 'webContentsId'>, evenInHub = false) {
    const isMeant = ({ tabKey, webContentsId, hubReplay, interceptedDrag }: CatcherPress) =>
      interceptedDrag !== undefined &&
      (evenInHub || !hubReplay) &&
      (!onlyTab || (onlyTab.tabKey === tabKey && onlyTab.webContentsId === webContentsId));
    const taken = [...this.#held].filter(([, press]) => isMeant(press));
    for (const [pressId] of taken) this.#held.delete(pressId);
    return taken.map(([, press]) => press);
  }

  #forget(pressId: number, press?: CatcherPress): void {
    if (press && this.#held.get(pressId) === press) this.#held.delete(pressId);
  }

  /** The tab that has the press, if it is still there as it was. */
  #tabOf(pressId: number, press: CatcherPress): WcvTabEntry | undefined {
    const catcher = this.#catcher;
    const isHeld = press.accepted && !press.hubReplay && this.#held.get(pressId) === press;
    const entry = isHeld && catcher.isLive ? catcher.eligibleTab() : undefined;
    return entry && isSameTab(catcher.controller.refOf(entry), press) ? entry : undefined;
  }

  async #pressTab(
    { pressId, x, y, button, clickCount, modifiers }: CatcherPointerDown,
    ref: TabRef,
    press?: CatcherPress,
  ): Promise<void> {
    const catcher = this.#catcher;
    const { controller } = catcher;
    const entry = catcher.isShown ? catcher.eligibleTab() : undefined;
    if (!entry || !isSameTab(controller.refOf(entry), ref)) {
      this.#forget(pressId, press);
      catcher.sync();
      return;
    }
    if (button === 'back' || button === 'forward') {
      controller.registry.requestRemoteControlRevocation(entry.tabKey);
      controller.navigateGuestHistory(entry.tabKey, button);
      return;
    }
    if (!press || this.#held.get(pressId) !== press) return;
    press.accepted = true;
    controller.grantFocusByPointer(entry);
    await this.#mouse(entry, { type: 'mousePressed', x, y, button, clickCount, modifiers });
  }

  #pressHubPage(
    { pressId, x, y, clickCount, modifiers }: CatcherPointerDown,
    origin: Point,
    press?: CatcherPress,
  ): void {
    const catcher = this.#catcher;
    const { controller, hub } = catcher;
    catcher.noteElsewhere();
    controller.revokeWindowFocusGrants(catcher.window);
    const skip = catcher.dismissCoveredPopups();
    if (!press || !hub || this.#held.get(pressId) !== press) {
      this.#forget(pressId, press);
      catcher.hide({ noHover: true, skip });
      hub?.focus();
      return;
    }
    const point = toWindowDip(origin, { x, y });
    press.accepted = true;
    press.hubReplay = { originDip: { x: origin.x, y: origin.y }, lastDip: point, skip };
    hub.focus();
    hub.sendInputEvent({
      ...{ type: 'mouseDown', ...point, button: press.button, clickCount },
      ...withModifiers(modifiers),
    });
  }

  #moveOnHubPage(
    button: DragButton,
    replay: NonNullable<CatcherPress['hubReplay']>,
    { x, y, modifiers }: CatcherPoint,
  ): void {
    const { originDip, lastDip } = replay;
    const point = toWindowDip(originDip, { x, y });
    replay.lastDip = point;
    this.#catcher.hub?.sendInputEvent({
      ...{ type: 'mouseMove', ...point, button },
      ...{ movementX: point.x - lastDip.x, movementY: point.y - lastDip.y },
      modifiers: [...modifierNames(modifiers), `${button}buttondown`],
    });
  }

  async #dragOnTab(pressId: number, press: CatcherPress, move: CatcherPoint): Promise<void> {
    const entry = this.#tabOf(pressId, press);
    if (!entry) return;
    const { x, y, modifiers } = move;
    press.lastPt = { x, y };
    press.lastModifiers = modifiers;
    if (!press.interceptedDrag) {
      await this.#mouse(entry, { type: 'mouseMoved', ...move, button: press.button });
    }
    // This very move may have begun the drag, which the page must then hear of.
    const drag: InterceptedDrag | undefined = press.interceptedDrag;
    if (!drag || !this.#tabOf(pressId, press)) return;
    drag.entered = true;
    const isLive = () =>
      press.interceptedDrag === drag && this.#tabOf(pressId, press) !== undefined;
    await this.#catcher.drags.enter(entry.tabKey, { ...move, data: drag.data }, isLive);
  }

  #releaseOnHubPage(
    replay: NonNullable<CatcherPress['hubReplay']>,
    { x, y, button, clickCount, modifiers }: CatcherPointerUp,
  ): void {
    const catcher = this.#catcher;
    const point = toWindowDip(replay.originDip, { x, y });
    catcher.hub?.sendInputEvent({
      ...{ type: 'mouseUp', ...point, button, clickCount },
      ...withModifiers(modifiers),
    });
    this.#forgetHole();
    if (!this.areHeld) catcher.hide({ noHover: true, skip: replay.skip });
  }

  async #releaseOnTab(
    entry: WcvTabEntry,
    press: CatcherPress,
    release: CatcherPointerUp,
    isLive: () => boolean,
  ): Promise<void> {
    const { x, y, button, clickCount, modifiers } = release;
    if (press.interceptedDrag) {
      await this.#catcher.drags.end(entry, press, press.interceptedDrag, release, isLive);
    } else {
      await this.#mouse(entry, { type: 'mouseReleased', x, y, button, clickCount, modifiers });
    }
  }

  #forgetHole(): void {
    this.#catcher.noteElsewhere();
    this.#catcher.deferred = undefined;
  }

  /** The tab under a pointer that holds nothing: the user takes it from whoever controls it. */
  #takeTab(): WcvTabEntry | undefined {
    const entry = this.#catcher.target()?.entry;
    if (!entry || this.areHeld) return undefined;
    this.#catcher.controller.registry.requestRemoteControlRevocation(entry.tabKey);
    return entry;
  }

  /** Done, failed or too late: the chain goes on. */
  async #mouse({ tabKey }: WcvTabEntry, event: WcvCdpMouseParams): Promise<void> {
    const options = { allowOutOfBounds: true };
    const sent = this.#catcher.controller.dispatchMouseEvent(tabKey, event, options);
    await within(PRESS_OP_TIMEOUT_MS, sent).catch(() => {});
  }
}

const withModifiers = (mask: number): Pick<MouseInputEvent, 'modifiers'> => {
  const modifiers = modifierNames(mask);
  return modifiers.length > 0 ? { modifiers } : {};
};
