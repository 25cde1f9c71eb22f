/**
 * Sends input to tabs by the DevTools protocol: an agent's, a remote viewer's, and what the catcher
 * receives.
 */
import type { Protocol } from 'devtools-protocol';
import type { Point, Size } from 'electron';
import { hasArea } from '../tabs/contentSize.ts';
import { type CatcherPoint, OUTSIDE } from './catcherPoints.ts';
import { maskModifiers } from './inputModifiers.ts';
import { resolveMacEditingCommands } from './macEditingCommands.ts';
import type { StackedTab } from './stackedTab.ts';

type KeyEvent = Protocol.Input.DispatchKeyEventRequest;

/** Parameters of "Input.dispatchMouseEvent". Those that are left out get defaults. */
export type WcvCdpMouseParams = Partial<Protocol.Input.DispatchMouseEventRequest>;

/** Limit for positions and wheel deltas. After a much larger number the engine ignores the mouse for good. */
const MAX_COORDINATE = 1_000_000;

const bounded = (value: unknown): number =>
  Number.isFinite(value) ? Math.min(MAX_COORDINATE, Math.max(-MAX_COORDINATE, value as number)) : 0;
const whole = (value: unknown): number => Math.round(bounded(value));

export class ProtocolInput {
  readonly #tab: StackedTab;
  /** Mouse and drag events that the page hasn't answered yet. */
  readonly #underWay = new Set<object>();
  /** Functions that release the buttons and keys which are down. */
  readonly #held = new Map<string, () => Promise<void>>();
  /** Resolves when the next event may be sent without overtaking an earlier one. */
  #turn: Promise<void> = Promise.resolve();

  constructor(tab: StackedTab) {
    this.#tab = tab;
  }

  /** Whether an event that the page gets now may have come by the protocol, and not from the user. */
  get isUnderWay(): boolean {
    return this.#underWay.size > 0;
  }

  /** Drops all state of a renderer process that has gone. */
  forget(): void {
    this.#underWay.clear();
    this.#held.clear();
  }

  async mouse(params: WcvCdpMouseParams, options: { allowOutOfBounds?: boolean } = {}) {
    const { type, x, y, deltaX, deltaY, button = 'none' } = params;
    if (type === 'mousePressed') this.#held.set(button, () => this.release(button));
    if (type === 'mouseReleased') this.#held.delete(button);
    await this.#takeTurn(type === 'mousePressed');
    // With a button held the pointer may leave the page, and be released there.
    const mayLeave =
      options.allowOutOfBounds && (type === 'mouseMoved' || type === 'mouseReleased');
    const point = mayLeave ? { x: whole(x), y: whole(y) } : this.clamp(x, y);
    await this.#send('Input.dispatchMouseEvent', {
      button: 'none',
      clickCount: 0,
      ...params,
      ...point,
      ...(type === 'mouseWheel' && { deltaX: bounded(deltaX), deltaY: bounded(deltaY) }),
    });
  }

  /** Releases a button outside of the page, where that clicks on nothing. */
  release(button: Protocol.Input.MouseButton): Promise<void> {
    return this.mouse({ type: 'mouseReleased', ...OUTSIDE, button }, { allowOutOfBounds: true });
  }

  /** Releases all buttons and keys that are down, for an agent or viewer who has left the tab. */
  releaseAll(): void {
    for (const release of [...this.#held.values()]) release().catch(() => {});
  }

  async drag(params: Protocol.Input.DispatchDragEventRequest): Promise<void> {
    if (this.#tab.entry.crashed) return;
    for (const event of this.#dragEvents(params)) {
      await this.#send('Input.dispatchDragEvent', event);
    }
  }

  /** Cancels a drag, past all waiting input: without that the page would stay in the drag. */
  cancelDrag(point: CatcherPoint, data: Protocol.Input.DragData): void {
    const { entry, session } = this.#tab;
    const { guest, crashed } = entry;
    if (crashed || guest.isDestroyed() || guest.isCrashed() || !session.isAttached) return;
    for (const event of this.#dragEvents({ type: 'dragCancel', ...point, data })) {
      session.sendNow('Input.dispatchDragEvent', event).catch(() => {});
    }
  }

  async key(params: KeyEvent): Promise<void> {
    const isPress = params.type === 'keyDown' || params.type === 'rawKeyDown';
    const { key, code, windowsVirtualKeyCode } = params;
    const name = `key ${code || key}`;
    if (isPress) {
      const keyUp = { type: 'keyUp', key, code, windowsVirtualKeyCode } as const;
      this.#held.set(name, () => this.key(keyUp));
    } else if (params.type === 'keyUp') this.#held.delete(name);
    await this.#takeTurn(isPress);
    this.#tab.syncMenuShortcuts();
    // With a native key code, a key that the page doesn't handle would reach the application's menu.
    const { nativeVirtualKeyCode, ...event } = params;
    const commands = process.platform === 'darwin' ? resolveMacEditingCommands(params) : undefined;
    if (commands) event.commands = commands;
    await this.#tab.session.send('Input.dispatchKeyEvent', event);
  }

  async text(text: string): Promise<void> {
    await this.#takeTurn(false);
    await this.#tab.session.send('Input.insertText', { text });
  }

  /** Waits for the event's turn. A press waits for the popup guard, and later events may not overtake it. */
  async #takeTurn(isPress: boolean): Promise<void> {
    const turn = this.#turn.then(() => (isPress ? this.#tab.popups.beforeInput() : undefined));
    this.#turn = turn.catch(() => {});
    await turn;
  }

  /** The nearest point within the page. If the page's size isn't known, only negative values are clamped. */
  clamp(rawX: unknown, rawY: unknown): Point {
    const { width, height } = this.#viewportSize;
    const within = (value: number, length: number) =>
      Math.max(0, length > 0 ? Math.min(value, Math.round(length) - 1) : value);
    return { x: within(whole(rawX), width), y: within(whole(rawY), height) };
  }

  get #viewportSize(): Size {
    const { entry, viewport, stack } = this.#tab;
    const known = [stack.hasClip ? entry.appliedBoundsDip : undefined, entry.boundsDip];
    return (
      viewport.callers ?? known.find(hasArea) ?? entry.lastNonZeroSize ?? { width: 0, height: 0 }
    );
  }

  #dragEvents({ type, x, y, data, modifiers }: Protocol.Input.DispatchDragEventRequest) {
    const event = { type, ...this.clamp(x, y), data, modifiers: maskModifiers(modifiers) };
    // "dragCancel" only reaches the frame where the drag began. The frame below the pointer would go on
    // waiting for the drop, so it sees the drag leave first.
    return type === 'dragCancel' ? [{ ...event, type: 'dragOver', ...OUTSIDE }, event] : [event];
  }

  /** Sends an event, which `isUnderWay` tells from the user's own until the page has answered. */
  async #send(method: string, event: object): Promise<void> {
    this.#underWay.add(event);
    try {
      await this.#tab.session.send(method, event);
    } finally {
      this.#underWay.delete(event);
    }
  }
}
