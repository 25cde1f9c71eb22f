/*
 * Turns the pointer, wheel and drag events of one page into `wcv:catcher-*` messages, and obeys
 * two that come back: one forgets the current press and drag, the other sets the cursor. A press
 * gets an id when it goes down, which its moves and its release repeat. `activePress` joins those
 * handlers: whichever event ends the press takes it out through `takePress`, so a second ending
 * event finds nothing to report. Wheel and drag events leave the press alone.
 */
import type { IpcRenderer } from 'electron';
import { MAX_DRAG_ITEM_LENGTH } from './dragLimits.ts';
import {
  createMultiClickTrackerState,
  isFarFromLastPress,
  nextMultiClickCount,
} from './multiClick.page.ts';

/**
 * Indexed by `event.button`, so the order is fixed. Any number outside 0 to 4 gives undefined, and
 * `onDown` ignores such a press.
 */
const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const;

/** Pixels that a wheel event scrolls by when it counts in lines or in pages. */
const WHEEL_LINE_PX = 40;
const WHEEL_PAGE_PX = 800;
/**
 * Limits both directions: one event scales by at most 1.2 and at least 1 / 1.2.
 */
const MAX_PINCH_FACTOR = 1.2;

/** A mouse button that is held down over the catcher, which has captured the pointer meanwhile. */
interface ActivePress {
  pressId: number;
  pointerId: number;
  button: (typeof BUTTONS)[number];
  clickCount: number;
  /**
   * Where the press went down, then where the latest move with it held was.
   */
  x: number;
  y: number;
}

type Held = Pick<MouseEvent, 'altKey' | 'ctrlKey' | 'metaKey' | 'shiftKey'>;

/**
 * Packs the held keys into four bits. Ctrl with Shift gives 2 | 8 = 10, and all four keys give 15.
 */
export const toCatcherMouseModifiers = (event: Held): number =>
  (event.altKey ? 1 : 0) |
  (event.ctrlKey ? 2 : 0) |
  (event.metaKey ? 4 : 0) |
  (event.shiftKey ? 8 : 0);

/** The scale factor of the pinch that a turn of the wheel with Ctrl held stands for. */
export function computePinchScaleFactor(deltaY: number, deltaMode = 0): number {
  // The mode is 0 for pixels, 1 for lines and 2 for pages. An unknown mode counts as pixels.
  const unit = [1, WHEEL_LINE_PX, WHEEL_PAGE_PX][deltaMode] ?? 1;
  // NaN or an infinite turn becomes 0, which gives the factor 1 and so no zoom.
  const delta = Number.isFinite(deltaY) ? deltaY * unit : 0;
  // A negative delta enlarges: -10 pixels give exp(0.1), about 1.105. One line the other way is 40
  // pixels, so exp(-0.4), about 0.67, which is raised to 1 / 1.2, about 0.83.
  return Math.min(MAX_PINCH_FACTOR, Math.max(1 / MAX_PINCH_FACTOR, Math.exp(-0.01 * delta)));
}

/**
 * Windows that have a bridge now. A second set of listeners on one would report each event twice.
 * The set is weak so that it keeps no window alive.
 */
const bridged = new WeakSet<Window>();

/**
 * Reports to the main process all that the pointer does on the catcher's page. Returns a function that
 * removes the listeners.
 */
export function installCatcherInputBridge(
  target: Window,
  messages: Pick<IpcRenderer, 'send' | 'on' | 'removeListener'>,
  now: () => number = Date.now,
  pathOf: (file: File) => string = () => '',
): () => void {
  // The function given back here does nothing: only the caller whose install took effect can
  // remove the listeners.
  if (bridged.has(target)) return () => {};
  bridged.add(target);
  const { document } = target;
  const listening = new AbortController();
  const clicks = createMultiClickTrackerState();
  let lastPressId = 0;
  let activePress: ActivePress | undefined;
  let lastDragKey: string | undefined;

  const send = (event: string, payload?: object) => messages.send(`wcv:catcher-${event}`, payload);
  // The far edges count as outside: at a width of 200, x = 199 is inside and x = 200 is not. While
  // the page has no size, only negative coordinates are outside.
  const isOutside = ({ clientX: x, clientY: y }: MouseEvent) => {
    const { innerWidth: width, innerHeight: height } = target;
    const hasSize = width > 0 && height > 0;
    return x < 0 || y < 0 || (hasSize && (x >= width || y >= height));
  };
  // True for a pointer other than the one that holds the press, such as a second finger. With no
  // press held, no pointer is foreign.
  const isForeign = ({ pointerId }: PointerEvent) =>
    activePress !== undefined && activePress.pointerId !== pointerId;

  // Hands out the current press once and forgets it. The state is cleared before the capture is
  // released, so the `lostpointercapture` that follows finds no press and sends no second release.
  // `keepsCapture` skips the release where the capture has gone already.
  function takePress(keepsCapture = false): ActivePress | undefined {
    const press = activePress;
    activePress = undefined;
    if (press && !keepsCapture) {
      // Throws if the pointer no longer exists, but the press has to end all the same.
      try {
        document.documentElement.releasePointerCapture(press.pointerId);
      } catch {}
    }
    return press;
  }

  // Sends the end of the press, or nothing if none is held. Button and count come from the press
  // and not from the event, since the end may only be noticed in a later move or in the next
  // press.
  function release(event: PointerEvent, outOfBounds: boolean, keepsCapture = false): void {
    const press = takePress(keepsCapture);
    if (!press) return;
    const { pressId, button, clickCount } = press;
    const modifiers = toCatcherMouseModifiers(event);
    send('pointer-up', {
      pressId,
      x: event.clientX,
      y: event.clientY,
      button,
      clickCount,
      modifiers,
      outOfBounds,
    });
  }

  function onDown(event: PointerEvent): void {
    event.preventDefault();
    const { button: rawButton, pointerId, clientX: x, clientY: y } = event;
    const button = BUTTONS[rawButton];
    if (isForeign(event) || !button) return;
    // The release of the last press was missed: a second button pressed meanwhile gives moves only.
    if (activePress) release(event, isOutside(event));
    const pressId = ++lastPressId;
    const modifiers = toCatcherMouseModifiers(event);
    // Back and forward take no capture and never become the active press, so they send a down
    // without an up. They also break off a series of clicks.
    const isHistory = button === 'back' || button === 'forward';
    if (isHistory) clicks.count = 0;
    const clickCount = isHistory ? 1 : nextMultiClickCount(clicks, now(), x, y, rawButton);
    if (!isHistory) {
      // The capture keeps moves and the release coming here when the pointer leaves the page. If
      // it fails, the press is still reported.
      try {
        document.documentElement.setPointerCapture(pointerId);
      } catch {}
      activePress = { pressId, pointerId, button, clickCount, x, y };
    }
    send('pointer-down', { pressId, x, y, button, rawButton, clickCount, modifiers });
  }

  function onMove(event: PointerEvent): void {
    if (isForeign(event)) return;
    const { clientX: x, clientY: y, buttons } = event;
    // No button is down any more, so the release was missed and is sent now, ahead of the move.
    // Outside the page the move itself is left out.
    if (activePress && buttons === 0) {
      const outOfBounds = isOutside(event);
      release(event, outOfBounds);
      if (outOfBounds) return;
    }
    if (activePress) {
      Object.assign(activePress, { x, y });
      // Dragging far away ends the series, so that the next press nearby doesn't count as a double
      // click.
      if (isFarFromLastPress(clicks, x, y)) clicks.count = 0;
    }
    send('pointer-move', {
      pressId: activePress?.pressId ?? null,
      isDragging: activePress !== undefined,
      x,
      y,
      button: activePress?.button ?? 'none',
      modifiers: toCatcherMouseModifiers(event),
    });
  }

  function onUp(event: PointerEvent): void {
    if (isForeign(event)) return;
    // Else the back and forward buttons would navigate the catcher's page itself.
    if (event.button > 2) event.preventDefault();
    // A cancelled pointer counts as outside wherever it was.
    release(event, event.type === 'pointercancel' || isOutside(event));
  }

  function onWheel(event: WheelEvent): void {
    if (!event.isTrusted) return;
    const { clientX: x, clientY: y, deltaX, deltaY, deltaMode } = event;
    // Chromium also reports a touchpad pinch as a wheel event with Ctrl set. Without
    // `preventDefault` the catcher's own page would zoom.
    if (event.ctrlKey) {
      event.preventDefault();
      send('pinch', { x, y, scaleFactor: computePinchScaleFactor(deltaY, deltaMode) });
    } else send('wheel', { x, y, deltaX, deltaY, modifiers: toCatcherMouseModifiers(event) });
  }

  function readDrag(event: DragEvent) {
    const { clientX: x, clientY: y, dataTransfer } = event;
    const types = [...(dataTransfer?.types ?? [])].filter(Boolean);
    // Until the drop the browser keeps the list of files empty, so the type "Files" is what
    // reveals them during the drag.
    const hasFiles = types.includes('Files') || (dataTransfer?.files.length ?? 0) > 0;
    return { x, y, modifiers: toCatcherMouseModifiers(event), types, hasFiles };
  }

  function onDragOver(event: DragEvent): void {
    if (!event.isTrusted) return;
    // Without this the browser wouldn't accept a drop here, and no `drop` event would come.
    event.preventDefault();
    const phase = event.type === 'dragenter' ? 'enter' : 'over';
    const drag = { phase, ...readDrag(event) };
    const key = JSON.stringify(drag);
    // `dragover` keeps firing while the pointer rests, so a step equal to the last one is skipped.
    // The key includes the phase: the first "over" after an "enter" at the same place is still
    // sent.
    if (phase === 'over' && key === lastDragKey) return;
    lastDragKey = key;
    send('drag', drag);
  }

  function onDragLeave(event: DragEvent): void {
    // With a related target the drag only goes on to another element.
    if (!event.isTrusted || event.relatedTarget) return;
    lastDragKey = undefined;
    send('drag', { phase: 'leave', ...readDrag(event) });
  }

  function onDrop(event: DragEvent): void {
    if (!event.isTrusted) return;
    // Else the browser might open the dropped file or link in place of the page.
    event.preventDefault();
    lastDragKey = undefined;
    const drag = readDrag(event);
    const { dataTransfer } = event;
    const files = [...(dataTransfer?.files ?? [])].map(pathOf).filter(Boolean);
    // The data can be read only while the drop event is handled. A text over the limit is left out
    // by itself, and the others still go along.
    const items = drag.types
      .filter((type) => type !== 'Files')
      .map((mimeType) => ({ mimeType, data: dataTransfer?.getData(mimeType) ?? '' }))
      .filter(({ data }) => data.length <= MAX_DRAG_ITEM_LENGTH);
    const hasFiles = drag.hasFiles || files.length > 0;
    send('drag', { phase: 'drop', ...drag, hasFiles, files, items });
  }

  const listen = <Type extends keyof WindowEventMap>(
    types: Type[],
    react: (event: WindowEventMap[Type]) => void,
  ) => {
    // The listeners can't be passive, or the browser would ignore `preventDefault` in them. The
    // shared signal removes them all at once.
    const options = { capture: true, passive: false, signal: listening.signal };
    for (const type of types) target.addEventListener(type, react, options);
  };
  listen(['pointerdown'], onDown);
  listen(['pointermove'], onMove);
  listen(['pointerup', 'pointercancel'], onUp);
  // Covers a capture that is lost without a `pointerup`. After an ordinary release no press is
  // left, so this sends nothing.
  listen(['lostpointercapture'], (event) => {
    if (!isForeign(event)) release(event, true, true);
  });
  listen(['wheel'], onWheel);
  listen(['dragenter', 'dragover'], onDragOver);
  listen(['dragleave'], onDragLeave);
  listen(['drop'], onDrop);
  listen(['mousedown', 'mouseup', 'auxclick', 'contextmenu'], (event) => event.preventDefault());
  // While a button is held the press goes on beyond the edge, so leaving isn't reported then.
  const onLeave = () => {
    if (!activePress) send('pointer-leave');
  };
  document.addEventListener('pointerleave', onLeave, { signal: listening.signal });

  // Forgets the press without reporting a release. If the button is still down, later moves carry
  // no press id and its `pointerup` sends nothing.
  const reset = () => {
    lastDragKey = undefined;
    takePress();
  };
  const showCursor = (cursor: string) => {
    for (const element of [document.documentElement, document.body]) {
      if (element) element.style.cursor = cursor;
    }
  };
  const onCursor = (_event: unknown, cursor: unknown) =>
    showCursor((typeof cursor === 'string' && cursor.trim()) || 'default');
  messages.on('wcv:catcher-reset-drag', reset);
  messages.on('wcv:catcher-set-cursor', onCursor);

  return () => {
    // Taking the window out of the set lets a new bridge be installed on it later.
    if (!bridged.delete(target)) return;
    reset();
    messages.removeListener('wcv:catcher-reset-drag', reset);
    messages.removeListener('wcv:catcher-set-cursor', onCursor);
    showCursor('');
    listening.abort();
  };
}
