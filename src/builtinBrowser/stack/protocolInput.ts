/** Input for tabs that the user's own can't reach: an agent's, a remote viewer's, the catcher's. */
import type { Protocol } from 'devtools-protocol';
import type { Point, Size } from 'electron';
import { getHubClipView } from '../../windows/registry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import type { CatcherPoint } from './catcherState.ts';
import { cancellationOf } from './dragCancellation.ts';
import { maskModifiers } from './inputModifiers.ts';
import { resolveMacEditingCommands } from './macEditingCommands.ts';

type KeyEvent = Protocol.Input.DispatchKeyEventRequest;

/** What the page asks for: "Input.dispatchMouseEvent" with the rest filled in. */
export type WcvCdpMouseParams = Partial<Protocol.Input.DispatchMouseEventRequest>;

const whole = (value: unknown): number =>
  Number.isFinite(value) ? Math.round(value as number) : 0;

/** The nearest point of the page; without a known size only what lies before its start is moved. */
export function clampMousePointToViewport(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  rawX: unknown,
  rawY: unknown,
): Point {
  const { width, height } = viewportSize(controller, entry);
  const within = (value: number, length: number) =>
    Math.max(0, length > 0 ? Math.min(value, Math.round(length) - 1) : value);
  return { x: within(whole(rawX), width), y: within(whole(rawY), height) };
}

function viewportSize(controller: WcvZOrderController, entry: WcvTabEntry): Size {
  const override = controller.viewportOverrides.get(entry.tabKey);
  const isCurrent = override?.webContentsId === entry.webContentsId;
  const isPositive = (size?: Size) => size && size.width > 0 && size.height > 0;
  const known = [
    getHubClipView(entry.parentWindow) ? entry.appliedBoundsDip : undefined,
    entry.boundsDip,
  ];
  return (
    (isCurrent && override.callerDesired) ||
    known.find(isPositive) ||
    entry.lastNonZeroSize || { width: 0, height: 0 }
  );
}

export async function dispatchMouseEvent(
  controller: WcvZOrderController,
  tabKey: string,
  params: WcvCdpMouseParams,
  options: { allowOutOfBounds?: boolean } = {},
): Promise<void> {
  const { type, x, y } = params;
  if (type === 'mousePressed') await controller.ensurePopupSuppressionBeforeInput(tabKey);
  const entry = controller.registry.getEntry(tabKey);
  if (!entry || entry.guest.isDestroyed()) return;
  // A press that is held may be dragged out of the page and end there.
  const mayLeave = options.allowOutOfBounds && (type === 'mouseMoved' || type === 'mouseReleased');
  const point = mayLeave
    ? { x: whole(x), y: whole(y) }
    : controller.clampMousePointToViewport(entry, x, y);
  const event = { button: 'none', clickCount: 0, ...params, ...point };
  await sendPointerEvent(controller, entry, 'Input.dispatchMouseEvent', event);
}

export async function dispatchDragEvent(
  controller: WcvZOrderController,
  tabKey: string,
  params: Protocol.Input.DispatchDragEventRequest,
): Promise<void> {
  const entry = controller.registry.getEntry(tabKey);
  if (!entry || entry.crashed || entry.guest.isDestroyed()) return;
  const { type, data } = params;
  const point = controller.clampMousePointToViewport(entry, params.x, params.y);
  const event = { type, ...point, data, modifiers: maskModifiers(params.modifiers) };
  const steps = type === 'dragCancel' ? cancellationOf(event) : [event];
  for (const step of steps) {
    await sendPointerEvent(controller, entry, 'Input.dispatchDragEvent', step);
  }
}

/** Sent at once and past everything else, since the page would stay in the drag for good. */
export function emitBestEffortDragCancel(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  { x, y, modifiers }: CatcherPoint,
  data: Protocol.Input.DragData,
): void {
  const { guest, crashed } = entry;
  if (controller.disposed || crashed || !controller.ensureRecord(entry).cdpAttached) return;
  if (guest.isDestroyed() || guest.isCrashed() || !guest.debugger.isAttached()) return;
  const point = controller.clampMousePointToViewport(entry, x, y);
  const cancel = {
    type: 'dragCancel',
    ...point,
    data,
    modifiers: maskModifiers(modifiers),
  } as const;
  for (const event of cancellationOf(cancel)) {
    guest.debugger.sendCommand('Input.dispatchDragEvent', event).catch(() => {});
  }
}

/** Counted while it is under way, so that nobody takes what the page feels for the user's own. */
async function sendPointerEvent(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  method: string,
  event: object,
): Promise<void> {
  const rec = controller.ensureRecord(entry);
  const { webContentsId } = entry;
  rec.cdpMouseInFlight++;
  try {
    await controller.sendCdp(entry.tabKey, method, event);
  } finally {
    if (rec.webContentsId === webContentsId) {
      rec.cdpMouseInFlight = Math.max(0, rec.cdpMouseInFlight - 1);
    }
  }
}

export async function dispatchKeyEvent(
  controller: WcvZOrderController,
  tabKey: string,
  params: KeyEvent,
): Promise<void> {
  const isPress = params.type === 'keyDown' || params.type === 'rawKeyDown';
  if (isPress) await controller.ensurePopupSuppressionBeforeInput(tabKey);
  const entry = controller.registry.getEntry(tabKey);
  if (entry) controller.syncMenuShortcutSuppression(entry, controller.ensureRecord(entry));
  // With a native code, a key that the page leaves alone would reach the application's menu.
  const { nativeVirtualKeyCode, ...event } = params;
  const commands = process.platform === 'darwin' ? resolveMacEditingCommands(params) : undefined;
  if (commands) event.commands = commands;
  await controller.sendCdp(tabKey, 'Input.dispatchKeyEvent', event);
}

export async function insertText(
  controller: WcvZOrderController,
  tabKey: string,
  text: string,
): Promise<void> {
  await controller.sendCdp(tabKey, 'Input.insertText', { text });
}
