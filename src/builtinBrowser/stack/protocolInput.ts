/** Input for tabs that the user's own can't reach: an agent's, a remote viewer's, the catcher's. */
import type { Protocol } from 'devtools-protocol';
import type { Point, Size } from 'electron';
import { hasArea } from '../tabs/contentSize.ts';
import { type CatcherPoint, OUTSIDE } from './catcherPoints.ts';
import { maskModifiers } from './inputModifiers.ts';
import { resolveMacEditingCommands } from './macEditingCommands.ts';
import type { StackedTab } from './stackedTab.ts';

type KeyEvent = Protocol.Input.DispatchKeyEventRequest;

/** What the page asks for: "Input.dispatchMouseEvent" with the rest filled in. */
export type WcvCdpMouseParams = Partial<Protocol.Input.DispatchMouseEventRequest>;

/** Far outside of every page. The engine takes no mouse any more after a number beyond all bounds. */
const MAX_COORDINATE = 1_000_000;

const bounded = (value: unknown): number =>
  Number.isFinite(value) ? Math.min(MAX_COORDINATE, Math.max(-MAX_COORDINATE, value as number)) : 0;
const whole = (value: unknown): number => Math.round(bounded(value));

export class ProtocolInput {
  readonly #tab: StackedTab;
  /** Mouse and drag events sent and not yet answered. */
  readonly #underWay = new Set<object>();
  /** What releases each button and key that is down. */
  readonly #held = new Map<string, () => Promise<void>>();
  /** Done when all input before it may no longer be overtaken. */
  #turn: Promise<void> = Promise.resolve();

  constructor(tab: StackedTab) {
    this.#tab = tab;
  }

  /** Whether what the page feels now may not be the user's own. */
  get isUnderWay(): boolean {
    return this.#underWay.size > 0;
  }

  /** A renderer that has gone answers nothing any more. */
  forget(): void {
    this.#underWay.clear();
    this.#held.clear();
  }

  async mouse(params: WcvCdpMouseParams, options: { allowOutOfBounds?: boolean } = {}) {
    const { type, x, y, deltaX, deltaY, button = 'none' } = params;
    if (type === 'mousePressed') this.#held.set(button, () => this.release(button));
    if (type === 'mouseReleased') this.#held.delete(button);
    await this.#takeTurn(type === 'mousePressed');
    // A press that is held may be dragged out of the page and end there.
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

  /** Ends a press that its user can't end: outside of the page, where it is no click on anything. */
  release(button: Protocol.Input.MouseButton): Promise<void> {
    return this.mouse({ type: 'mouseReleased', ...OUTSIDE, button }, { allowOutOfBounds: true });
  }

  /** For whoever has left the tab, and can no longer let go of anything. */
  releaseAll(): void {
    for (const release of [...this.#held.values()]) release().catch(() => {});
  }

  async drag(params: Protocol.Input.DispatchDragEventRequest): Promise<void> {
    if (this.#tab.entry.crashed) return;
    for (const event of this.#dragEvents(params)) {
      await this.#send('Input.dispatchDragEvent', event);
    }
  }

  /** Sent at once and past everything else, since the page would stay in the drag for good. */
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
    // With a native code, a key that the page leaves alone would reach the application's menu.
    const { nativeVirtualKeyCode, ...event } = params;
    const commands = process.platform === 'darwin' ? resolveMacEditingCommands(params) : undefined;
    if (commands) event.commands = commands;
    await this.#tab.session.send('Input.dispatchKeyEvent', event);
  }

  async text(text: string): Promise<void> {
    await this.#takeTurn(false);
    await this.#tab.session.send('Input.insertText', { text });
  }

  /** A press waits for its page; what was sent after it may not overtake it. */
  async #takeTurn(isPress: boolean): Promise<void> {
    const before = this.#turn;
    const turn = (async () => {
      await before;
      if (isPress) await this.#tab.popups.beforeInput();
    })();
    this.#turn = turn.catch(() => {});
    await turn;
  }

  /** The nearest point of the page; without a known size only what lies before its start is moved. */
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
    // A cancelled drag is over for the page that began it only. The one below it would wait for the
    // drop for ever, so it sees the drag leave first.
    return type === 'dragCancel' ? [{ ...event, type: 'dragOver', ...OUTSIDE }, event] : [event];
  }

  /** Noted while it is under way, so that nobody takes what the page feels for the user's own. */
  async #send(method: string, event: object): Promise<void> {
    this.#underWay.add(event);
    try {
      await this.#tab.session.send(method, event);
    } finally {
      this.#underWay.delete(event);
    }
  }
}
