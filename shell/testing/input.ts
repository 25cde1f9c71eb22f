import { WebContents } from '../contents/contents.ts';
import { preventable } from '../offered.ts';
import { state } from '../state.ts';
import { pressMenuShortcut } from '../windows/menu.ts';
import { type View, WebContentsView } from '../windows/views.ts';
import type { BaseWindow } from '../windows/windows.ts';

/** Bits of the protocol's `modifiers`. */
const MODIFIERS = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };

/** Keys that are no single character: their virtual key code, and the text they type. */
const NAMED_KEYS: Record<string, { keyCode: number; text?: string }> = {
  Enter: { keyCode: 13, text: '\r' },
  Tab: { keyCode: 9 },
  Backspace: { keyCode: 8 },
  Delete: { keyCode: 46 },
  Escape: { keyCode: 27 },
  ArrowLeft: { keyCode: 37 },
  ArrowUp: { keyCode: 38 },
  ArrowRight: { keyCode: 39 },
  ArrowDown: { keyCode: 40 },
  F5: { keyCode: 116 },
  F12: { keyCode: 123 },
};

/** Codes of the keys whose characters aren't letters or digits. */
const SIGN_CODES: Record<string, { code: string; keyCode: number }> = {
  '-': { code: 'Minus', keyCode: 189 },
  '=': { code: 'Equal', keyCode: 187 },
  '+': { code: 'Equal', keyCode: 187 },
  ' ': { code: 'Space', keyCode: 32 },
};

interface Hit {
  contents: WebContents;
  x: number;
  y: number;
}

/** The topmost page under a point of the window. */
function hitTest(view: View, x: number, y: number): Hit | undefined {
  const bounds = view.getBounds();
  const left = x - bounds.x;
  const top = y - bounds.y;
  if (!view.getVisible() || left < 0 || top < 0 || left >= bounds.width || top >= bounds.height) {
    return undefined;
  }
  for (const child of view.children.toReversed()) {
    const hit = hitTest(child as unknown as View, left, top);
    if (hit) return hit;
  }
  if (!(view instanceof WebContentsView)) return undefined;
  return { contents: view.webContents as unknown as WebContents, x: left, y: top };
}

/** The page that was clicked last in its window gets the keys, else the topmost one. */
const keyTargets = new WeakMap<BaseWindow, WebContents>();

export async function clickWindow(window: BaseWindow, x: number, y: number): Promise<void> {
  window.focus();
  const hit = hitTest(window.contentView as unknown as View, x, y);
  if (!hit) return;
  keyTargets.set(window, hit.contents);
  const page = WebContents.pageOf(hit.contents);
  const at = { x: hit.x / page.zoom, y: hit.y / page.zoom, button: 'left', clickCount: 1 } as const;
  await page.send('Input.dispatchMouseEvent', { ...at, type: 'mouseMoved', button: 'none' });
  await page.send('Input.dispatchMouseEvent', { ...at, type: 'mousePressed' });
  await page.send('Input.dispatchMouseEvent', { ...at, type: 'mouseReleased' });
}

function focusedContents(): WebContents {
  const window = state.focused as BaseWindow | undefined;
  if (!window) throw new Error('No window has the focus');
  const target = keyTargets.get(window);
  if (target && !target.isDestroyed()) return target;
  const { width, height } = window.getContentBounds();
  const hit = hitTest(window.contentView as unknown as View, width / 2, height / 2);
  if (!hit) throw new Error('The focused window has no page');
  return hit.contents;
}

/** Presses a key with its modifiers ("Control+Shift+I") in the focused page. */
export async function pressKeys(keys: string): Promise<void> {
  const contents = focusedContents();
  const key = keys.endsWith('++') ? '+' : (keys.split('+').at(-1) ?? '');
  const held = keys.slice(0, -key.length).split('+').filter(Boolean) as (keyof typeof MODIFIERS)[];
  const modifiers = held.reduce((bits, name) => bits | MODIFIERS[name], 0);
  const description = describeKey(key, held.includes('Shift'));
  for (const type of ['keyDown', 'keyUp'] as const) {
    if (!offerToApplication(contents, type, description, held)) continue;
    if (type === 'keyDown' && !WebContents.ignoresMenu(contents)) {
      const pressed = { key: description.key, modifiers: held };
      if (pressMenuShortcut(pressed, state.focused as BaseWindow, contents)) continue;
    }
    const text =
      type === 'keyDown' && !(modifiers & ~MODIFIERS.Shift) ? description.text : undefined;
    const { code, keyCode } = description;
    const page = WebContents.pageOf(contents);
    await page.send('Input.dispatchKeyEvent', {
      type: type === 'keyDown' && !text ? 'rawKeyDown' : type,
      key: description.key,
      code,
      text,
      modifiers,
      windowsVirtualKeyCode: keyCode,
    });
  }
}

export async function typeText(text: string): Promise<void> {
  await WebContents.pageOf(focusedContents()).send('Input.insertText', { text });
}

function describeKey(key: string, shifted: boolean) {
  const named = NAMED_KEYS[key];
  if (named) return { key, code: key, ...named };
  const upper = key.toUpperCase();
  const character = shifted ? upper : key.toLowerCase();
  const sign = SIGN_CODES[key];
  const keyCode = sign?.keyCode ?? upper.charCodeAt(0);
  const code = sign?.code ?? (/\d/.test(key) ? `Digit${key}` : `Key${upper}`);
  return { key: character, code, keyCode, text: character };
}

/** The application sees a key before the page does, and may keep it. */
function offerToApplication(
  contents: WebContents,
  type: 'keyDown' | 'keyUp',
  { key, code }: { key: string; code: string },
  held: (keyof typeof MODIFIERS)[],
): boolean {
  const event = preventable();
  contents.emit('before-input-event', event, {
    type,
    key,
    code,
    isAutoRepeat: false,
    isComposing: false,
    shift: held.includes('Shift'),
    control: held.includes('Control'),
    alt: held.includes('Alt'),
    meta: held.includes('Meta'),
    location: 0,
    modifiers: held.map((name) => name.toLowerCase()),
  });
  return !event.defaultPrevented;
}
