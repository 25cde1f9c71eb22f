import type { Protocol } from 'devtools-protocol';
import { type ElectronObject, preventable } from '../electronObject.ts';
import type { Page } from '../page/page.ts';
import { keyDescription } from './keys.ts';

type MouseEvent = Protocol.Input.DispatchMouseEventRequest;
type KeyEvent = Protocol.Input.DispatchKeyEventRequest;
type SentEvent =
  Electron.MouseInputEvent | Electron.MouseWheelInputEvent | Electron.KeyboardInputEvent;

/** Bits of the modifier keys in the protocol. */
const MODIFIERS = { alt: 1, control: 2, meta: 4, shift: 8 } as const;
type Modifier = keyof typeof MODIFIERS;

/** Electron's names of mouse events, by those of the protocol. */
const MOUSE_TYPES = {
  mousePressed: 'mouseDown',
  mouseReleased: 'mouseUp',
  mouseMoved: 'mouseMove',
  mouseWheel: 'mouseWheel',
} as const;
const PROTOCOL_MOUSE_TYPES: Record<string, MouseEvent['type']> = {
  mouseDown: 'mousePressed',
  mouseUp: 'mouseReleased',
  mouseMove: 'mouseMoved',
  mouseEnter: 'mouseMoved',
  mouseLeave: 'mouseMoved',
  mouseWheel: 'mouseWheel',
};

/**
 * All input of a page, whether it comes from the user, the application or its debugger. The application gets each
 * event first, and may prevent it.
 */
export class PageInput {
  #contents: ElectronObject;
  #page: Page;

  constructor(contents: ElectronObject, page: Page) {
    this.#contents = contents;
    this.#page = page;
  }

  /** Sends a mouse event, with coordinates in CSS pixels of the page. */
  async mouse(event: MouseEvent): Promise<void> {
    if (this.offer('Input.dispatchMouseEvent', event)) {
      await this.#page.send('Input.dispatchMouseEvent', event);
    }
  }

  /** Sends a key event. `takeShortcut` returns whether a menu of the window has used the key. */
  async key(event: KeyEvent, takeShortcut = () => false): Promise<void> {
    if (!this.#offerKey(event, takeShortcut)) return;
    // Escape always leaves fullscreen, even if the page would prevent it.
    const leaves = event.key === 'Escape' && event.type !== 'keyUp' && this.#page.isFullscreen;
    if (leaves) this.#page.post('Runtime.evaluate', { expression: 'document.exitFullscreen()' });
    else await this.#page.send('Input.dispatchKeyEvent', event);
  }

  /** Emits Electron's events for an input command. Returns false if the application prevents it. */
  offer(method: string, params: object): boolean {
    if (method === 'Input.dispatchMouseEvent') return this.#offerMouse(params as MouseEvent);
    if (method === 'Input.dispatchKeyEvent') return this.#offerKey(params as KeyEvent);
    return true;
  }

  /** Sends an event of `sendInputEvent`. */
  send(event: SentEvent): void {
    const modifiers = bitsOf(event.modifiers ?? []);
    if ('keyCode' in event) {
      const { key, code, keyCode, text } = keyDescription(event.keyCode, modifiers === 8);
      const type = event.type === 'keyDown' ? 'rawKeyDown' : event.type;
      const described = { key, code, windowsVirtualKeyCode: keyCode, modifiers };
      void this.key({ type, ...described, ...(type === 'char' && { text }) }).catch(() => {});
      return;
    }
    const { zoom } = this.#page.surface;
    const { type, button = type === 'mouseMove' ? 'none' : 'left', clickCount = 1 } = event;
    const wheel = event as Electron.MouseWheelInputEvent;
    void this.mouse({
      type: PROTOCOL_MOUSE_TYPES[type] ?? 'mouseMoved',
      x: event.x / zoom,
      y: event.y / zoom,
      button,
      clickCount,
      modifiers,
      // In Electron, up is positive, in the page down.
      ...(type === 'mouseWheel' && { deltaX: -(wheel.deltaX ?? 0), deltaY: -(wheel.deltaY ?? 0) }),
    }).catch(() => {});
  }

  #offerMouse({ type, x, y, button = 'none', clickCount = 0, modifiers = 0 }: MouseEvent): boolean {
    const event = preventable();
    const { zoom } = this.#page.surface;
    const mouse = {
      type: MOUSE_TYPES[type],
      x: Math.round(x * zoom),
      y: Math.round(y * zoom),
      ...(button !== 'none' && { button }),
      clickCount,
      modifiers: namesOf(modifiers),
    };
    this.#contents.emit('before-mouse-event', event, mouse);
    if (event.defaultPrevented) return false;
    this.#contents.emit('input-event', {}, mouse);
    return true;
  }

  #offerKey(pressed: KeyEvent, takeShortcut = () => false): boolean {
    const { type, key = '', code = '', text, autoRepeat = false, modifiers = 0 } = pressed;
    const held = namesOf(modifiers);
    // Editing commands are key events without a key.
    if (type !== 'char' && key) {
      const event = preventable();
      this.#contents.emit('before-input-event', event, {
        type: type === 'keyUp' ? 'keyUp' : 'keyDown',
        key,
        code,
        isAutoRepeat: autoRepeat,
        isComposing: false,
        ...Object.fromEntries(allModifiers.map((name) => [name, held.includes(name)])),
        location: pressed.location ?? 0,
        modifiers: held,
      });
      if (event.defaultPrevented) return false;
      if (type !== 'keyUp' && takeShortcut()) return false;
    }
    const types = type === 'keyDown' ? ['rawKeyDown', ...(text ? ['char'] : [])] : [type];
    for (const each of types) {
      this.#contents.emit('input-event', {}, { type: each, modifiers: held });
    }
    return true;
  }
}

const allModifiers = Object.keys(MODIFIERS) as Modifier[];
const namesOf = (bits: number) => allModifiers.filter((name) => bits & MODIFIERS[name]);
const bitsOf = (names: readonly string[]) =>
  allModifiers.reduce((bits, name) => bits + (names.includes(name) ? MODIFIERS[name] : 0), 0);
