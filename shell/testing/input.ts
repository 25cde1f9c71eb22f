import { setTimeout } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { screen } from '../app/screen.ts';
import { WebContents } from '../contents/contents.ts';
import { keyDescription } from '../contents/keys.ts';
import { preventable } from '../electronObject.ts';
import { state } from '../state.ts';
import { commandKey, pressMenuShortcut } from '../windows/menu.ts';
import { type View, WebContentsView } from '../windows/views.ts';
import type { BaseWindow } from '../windows/windows.ts';

/** Bits of the modifier keys in the protocol. */
const MODIFIERS = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };

/**
 * Time to wait for Chromium's answer. It drops some events of a page that hasn't been painted yet, and never answers
 * them.
 */
const ANSWER_MS = 3_000;

/** A point outside of the page, also if it is zoomed. */
const OUTSIDE = { x: -99, y: -99 };

export type Button = 'left' | 'right' | 'middle' | 'back' | 'forward';

interface Hit {
  contents: WebContents;
  x: number;
  y: number;
}

/** The pages at a point of the window, the topmost first, with the point's coordinates in each. */
function hitsAt(view: View, x: number, y: number): Hit[] {
  const bounds = view.getBounds();
  const left = x - bounds.x;
  const top = y - bounds.y;
  if (!view.getVisible() || left < 0 || top < 0 || left >= bounds.width || top >= bounds.height) {
    return [];
  }
  const below = view.children
    .toReversed()
    .flatMap((child) => hitsAt(child as unknown as View, left, top));
  if (!(view instanceof WebContentsView) || !view.webContents) return below;
  return [...below, { contents: view.webContents as unknown as WebContents, x: left, y: top }];
}

const hitTest = (window: BaseWindow, x: number, y: number) =>
  hitsAt(window.contentView as unknown as View, x, y)[0];

/** The id of the topmost page at a point of the window. */
export const pageAt = (window: BaseWindow, x: number, y: number): number | undefined =>
  hitTest(window, x, y)?.contents.id;

/** The page under the pointer. While a button is pressed, it stays the same wherever the pointer goes. */
let hovered: { contents: WebContents; left: number; top: number } | undefined;
let pressed: Button | undefined;
let pointer: { window: BaseWindow; x: number; y: number } | undefined;

export async function movePointer(window: BaseWindow, x: number, y: number): Promise<void> {
  pointer = { window, x, y };
  const content = window.getContentBounds();
  screen.cursor = { x: content.x + x, y: content.y + y };
  const hit = pressed ? undefined : hitTest(window, x, y);
  if (!pressed) {
    const left = hovered?.contents;
    if (left && left !== hit?.contents) await deliver(left, { type: 'mouseMoved', ...OUTSIDE });
    hovered = hit && { contents: hit.contents, left: x - hit.x, top: y - hit.y };
  }
  await sendMouse('mouseMoved', x, y, { button: pressed ?? 'none' });
}

export async function pressPointer(
  window: BaseWindow,
  x: number,
  y: number,
  button: Button = 'left',
): Promise<void> {
  window.focus();
  const isThere = pointer?.window === window && pointer.x === x && pointer.y === y;
  if (!isThere) await movePointer(window, x, y);
  // The application may have placed another page there in the events of the move.
  if (hitTest(window, x, y)?.contents !== hovered?.contents) await movePointer(window, x, y);
  if (hovered?.contents.isDestroyed() === false) hovered.contents.focus();
  pressed = button;
  await sendMouse('mousePressed', x, y, { button, clickCount: 1 });
}

export async function releasePointer(x: number, y: number): Promise<void> {
  const button = pressed ?? 'left';
  pressed = undefined;
  await sendMouse('mouseReleased', x, y, { button, clickCount: 1 });
}

export async function clickWindow(
  window: BaseWindow,
  x: number,
  y: number,
  button?: Button,
): Promise<void> {
  await pressPointer(window, x, y, button);
  await releasePointer(x, y);
}

/** What is dragged from another program: files by their paths, or a text. */
export interface Dragged {
  files?: string[];
  text?: string;
}

/** The running drag, and the page below it. */
let drag: { data: Protocol.Input.DragData; over?: Hit } | undefined;

/** Begins or continues a drag from another program. */
export async function dragOver(
  window: BaseWindow,
  x: number,
  y: number,
  { files = [], text }: Dragged = {},
): Promise<void> {
  const items = text === undefined ? [] : [{ mimeType: 'text/plain', data: text }];
  drag ??= { data: { items, files, dragOperationsMask: 0xffff } };
  const left = drag.over;
  const over = hitTest(window, x, y);
  drag.over = over;
  if (left?.contents !== over?.contents) {
    if (left) await sendDrag('dragCancel', left, drag.data);
    if (over) await sendDrag('dragEnter', over, drag.data);
  }
  if (over) await sendDrag('dragOver', over, drag.data);
}

/** Ends the drag by dropping it. */
export async function drop(): Promise<void> {
  const dropped = drag;
  drag = undefined;
  if (dropped?.over) await sendDrag('drop', dropped.over, dropped.data);
}

async function sendDrag(
  type: Protocol.Input.DispatchDragEventRequest['type'],
  { contents, x, y }: Hit,
  data: Protocol.Input.DragData,
): Promise<void> {
  if (contents.isDestroyed()) return;
  const page = WebContents.pageOf(contents);
  const { zoom } = page.surface;
  await page.send('Input.dispatchDragEvent', { type, x: x / zoom, y: y / zoom, data });
}

/** Turns the mouse wheel. Positive distances scroll down and to the right. */
export async function turnWheel(
  window: BaseWindow,
  x: number,
  y: number,
  deltaX: number,
  deltaY: number,
  held?: keyof typeof MODIFIERS,
): Promise<void> {
  await movePointer(window, x, y);
  await sendMouse('mouseWheel', x, y, { deltaX, deltaY, modifiers: held && MODIFIERS[held] });
  if (held === 'Control' && hovered) wheelZoom(hovered.contents, deltaY < 0 ? 'in' : 'out');
}

/** Emits `zoom-changed`, as Electron does for Ctrl and the mouse wheel. */
export function wheelZoom(contents: WebContents, direction: 'in' | 'out'): void {
  contents.emit('zoom-changed', preventable(), direction);
}

async function sendMouse(
  type: 'mouseMoved' | 'mousePressed' | 'mouseReleased' | 'mouseWheel',
  x: number,
  y: number,
  more: Partial<Protocol.Input.DispatchMouseEventRequest>,
): Promise<void> {
  if (!hovered) return;
  const { contents, left, top } = hovered;
  const { zoom } = WebContents.pageOf(contents).surface;
  const at = { x: (x - left) / zoom, y: (y - top) / zoom };
  await deliver(contents, { type, ...at, ...more });
}

const deliver = (contents: WebContents, event: Protocol.Input.DispatchMouseEventRequest) =>
  whileThere(contents, (input) => input.mouse(event));

/** Sends input to a page, unless the page is gone. */
async function whileThere(
  contents: WebContents,
  send: (input: ReturnType<typeof WebContents.inputOf>) => Promise<unknown>,
): Promise<void> {
  const isGone = () => contents.isDestroyed() || contents.isCrashed();
  if (isGone()) return;
  try {
    const unanswered = setTimeout(ANSWER_MS, undefined, { ref: false });
    await Promise.race([send(WebContents.inputOf(contents)), unanswered]);
  } catch (error) {
    if (!isGone()) throw error;
  }
}

/** The page that gets the keyboard: the last focused one of the front window, else the topmost one in its middle. */
function keyTarget(): WebContents {
  const window = state.focused as BaseWindow | undefined;
  if (!window) throw new Error('No window has the focus');
  const { width, height } = window.getContentBounds();
  const pages = hitsAt(window.contentView as unknown as View, width / 2, height / 2);
  const target = window.keyPage?.contents ?? pages[0]?.contents;
  if (!target) throw new Error('The focused window has no page');
  return target as WebContents;
}

/** Presses a key with its modifiers ("CmdOrCtrl+Shift+I") in the focused page. */
export async function pressKeys(shortcut: string): Promise<void> {
  const contents = keyTarget();
  const keys = shortcut.replace('CmdOrCtrl', commandKey());
  const name = keys.endsWith('++') ? '+' : (keys.split('+').at(-1) ?? '');
  const held = keys.slice(0, -name.length).split('+').filter(Boolean) as (keyof typeof MODIFIERS)[];
  const modifiers = held.reduce((bits, modifier) => bits | MODIFIERS[modifier], 0);
  const description = keyDescription(name, held.includes('Shift'));
  const { key, code, keyCode } = description;
  const event = { key, code, modifiers, windowsVirtualKeyCode: keyCode };
  // With modifier keys other than Shift, a key types nothing.
  const text = modifiers & ~MODIFIERS.Shift ? undefined : description.text;
  const takeShortcut = () =>
    !WebContents.ignoresMenu(contents) &&
    pressMenuShortcut({ key, modifiers: held }, state.focused as BaseWindow, contents);
  const type = text ? 'keyDown' : 'rawKeyDown';
  await whileThere(contents, (input) => input.key({ type, ...event, text }, takeShortcut));
  await whileThere(contents, (input) => input.key({ type: 'keyUp', ...event }));
}

export async function typeText(text: string): Promise<void> {
  await WebContents.pageOf(keyTarget()).send('Input.insertText', { text });
}
