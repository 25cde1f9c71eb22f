import type { Protocol } from 'devtools-protocol';
import { type Offered, preventable } from '../offered.ts';
import type { Page } from '../page/page.ts';
import { keyDescription } from './keys.ts';

type MouseEvent = Protocol.Input.DispatchMouseEventRequest;
type KeyEvent = Protocol.Input.DispatchKeyEventRequest;
type SentEvent =
  Electron.MouseInputEvent | Electron.MouseWheelInputEvent | Electron.KeyboardInputEvent;

/** The protocol's bits for the keys that are held. */
const MODIFIERS = { alt: 1, control: 2, meta: 4, shift: 8 } as const;
type Modifier = keyof typeof MODIFIERS;

/** The names of mouse events here and in the protocol. */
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
 * All input of a page, whoever it comes from: a user's, the application's own, or that of its
 * debugger. The application sees each event first and may keep it from the page.
 */
export class PageInput {
  #contents: Offered;
  #page: Page;

  constructor(contents: Offered, page: Page) {
    this.#contents = contents;
    this.#page = page;
  }

  /** Coordinates are the page's own, which are larger than the view's when it is zoomed in. */
  async mouse(event: MouseEvent): Promise<void> {
    if (this.offer('Input.dispatchMouseEvent', event)) {
      await this.#page.send('Input.dispatchMouseEvent', event);
    }
  }

  /** `takeShortcut` tells whether a menu of the window has used the key. */
  async key(event: KeyEvent, takeShortcut = () => false): Promise<void> {
    if (!this.#offerKey(event, takeShortcut)) return;
    // No page can keep its user in fullscreen.
    const leaves = event.key === 'Escape' && event.type !== 'keyUp' && this.#page.isFullscreen;
    if (leaves) this.#page.post('Runtime.evaluate', { expression: 'document.exitFullscreen()' });
    else await this.#page.send('Input.dispatchKeyEvent', event);
  }

  /** Shows the application a command of the protocol. False keeps it from the page. */
  offer(method: string, params: object): boolean {
    if (method === 'Input.dispatchMouseEvent') return this.#offerMouse(params as MouseEvent);
    if (method === 'Input.dispatchKeyEvent') return this.#offerKey(params as KeyEvent);
    return true;
  }

  /** An event as the application itself makes one. */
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
      // Up is positive here, down in the page.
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
    // Editing commands come as keys without a name.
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
