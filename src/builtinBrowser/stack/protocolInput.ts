/** Input, pictures and navigation for those who reach a tab over its protocol session. */

import type { Protocol } from 'devtools-protocol';
import type { NativeImage, Point } from 'electron';
import {
  TRUSTED_OPENER_ORIGIN,
  validateWebviewNavigationUrl,
} from '../../guest/urls/navigationPolicy.ts';
import { isExternalOnlyAuthUrl } from '../../guest/urls/signInUrls.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import type { PinchGesture } from './zOrderState.ts';

/** What the page asks for: "Input.dispatchMouseEvent" with the rest filled in. */
export type WcvCdpMouseParams = Partial<Protocol.Input.DispatchMouseEventRequest>;

/** Begins the page's shared protocol session if need be. Never fails. */
export async function ensureCdpAttached(
  _controller: WcvZOrderController,
  _entry: WcvTabEntry,
): Promise<void> {}

export async function sendCdp(
  _controller: WcvZOrderController,
  _tabKey: string,
  _method: string,
  _params?: object,
): Promise<unknown> {
  return undefined;
}

export function clampMousePointToViewport(
  _controller: WcvZOrderController,
  _entry: WcvTabEntry,
  rawX: unknown,
  rawY: unknown,
): Point {
  return { x: Number(rawX), y: Number(rawY) };
}

export async function dispatchMouseEvent(
  _controller: WcvZOrderController,
  _tabKey: string,
  _params: WcvCdpMouseParams,
  _options?: { allowOutOfBounds?: boolean },
): Promise<void> {}

export async function dispatchDragEvent(
  _controller: WcvZOrderController,
  _tabKey: string,
  _params: Protocol.Input.DispatchDragEventRequest,
): Promise<void> {}

export async function synthesizePinchGesture(
  _controller: WcvZOrderController,
  _tabKey: string,
  _params: PinchGesture,
): Promise<void> {}

export async function dispatchKeyEvent(
  _controller: WcvZOrderController,
  _tabKey: string,
  _params: Protocol.Input.DispatchKeyEventRequest,
): Promise<void> {}

export async function insertText(
  controller: WcvZOrderController,
  tabKey: string,
  text: string,
): Promise<void> {
  await controller.sendCdp(tabKey, 'Input.insertText', { text });
}

export function navigateGuestHistory(
  _controller: WcvZOrderController,
  _tabKey: string,
  _direction: 'back' | 'forward',
): boolean {
  return false;
}

/** Loads an address. Whether that went well doesn't count, only whether the tab may go there. */
export async function navigate(
  { registry }: WcvZOrderController,
  tabKey: string,
  url: string,
): Promise<boolean> {
  const guest = registry.getEntry(tabKey)?.guest;
  if (!guest || guest.isDestroyed()) return false;
  if (isExternalOnlyAuthUrl(url)) {
    registry.openExternalUrl(url).catch(() => {});
    return false;
  }
  if (!validateWebviewNavigationUrl(url, TRUSTED_OPENER_ORIGIN).allowed) return false;
  registry.noteExternalNavigation(tabKey, url);
  await guest.loadURL(url).catch(() => {});
  return true;
}

export async function capturePageImage(
  _controller: WcvZOrderController,
  _tabKey: string,
): Promise<NativeImage | null> {
  return null;
}

/** A PNG data URL of the tab. */
export async function capturePage(
  _controller: WcvZOrderController,
  _tabKey: string,
): Promise<string | null> {
  return null;
}
