/**
 * A page may lay out at another size than its view's: one that a caller asked for, or in a
 * three-layer window the size of its place before it was ever shown there.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { Size, WebContents } from 'electron';
import { getHubClipView } from '../../windows/registry.ts';
import { DEFAULT_HIDDEN_WCV_BOUNDS, type WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import { isProtectedViewportOverrideUrl } from './viewportProtection.ts';
import { MAX_VIEWPORT_DIMENSION, MIN_VIEWPORT_DIMENSION } from './viewportSizes.ts';
import type { WcvViewportOverride } from './zOrderState.ts';

/** Until then a page that was told to repaint may still show its old size. */
const VIEWPORT_INVALIDATE_SETTLE_MS = 34;

const wantedSize = ({ callerDesired, fallbackDesired }: WcvViewportOverride): Size | null =>
  callerDesired ?? fallbackDesired;
const keyOf = ({ width, height }: Size): string => `${width}x${height}`;

/** Whether the size was applied or cleared. */
export async function setViewportSize(
  controller: WcvZOrderController,
  tabKey: string,
  size: Size | null,
): Promise<boolean> {
  const entry = controller.registry.getEntry(tabKey);
  if (!entry || entry.guest.isDestroyed()) return false;
  controller.ensureRecord(entry);
  if (size === null) {
    await controller.applyViewportOverride(entry, { caller: null });
    return true;
  }
  const [width, height] = [Math.round(size.width), Math.round(size.height)];
  const isSide = (length: number) => Number.isFinite(length) && length >= MIN_VIEWPORT_DIMENSION;
  if (!isSide(width) || !isSide(height)) return false;
  if (controller.isProtectedTabUrl(entry, entry.guest.getURL() || entry.lastUrl)) {
    await controller.applyViewportOverride(entry, { caller: null });
    return false;
  }
  const caller = {
    width: Math.min(width, MAX_VIEWPORT_DIMENSION),
    height: Math.min(height, MAX_VIEWPORT_DIMENSION),
  };
  await controller.applyViewportOverride(entry, { caller });
  return true;
}

/**
 * Brings the page in line with what is wanted now, and a caller's new wish if one is given. Steps of
 * one tab run one after the other, and each reads the wishes as they are when it begins.
 */
export async function applyViewportOverride(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  update?: { caller: Size | null },
): Promise<void> {
  const { guest, tabKey, webContentsId } = entry;
  const { viewportOverrides } = controller;
  if (guest.isDestroyed()) return;
  const known = overrideOf(controller, entry);
  const callerDesired = update ? update.caller : (known?.callerDesired ?? null);
  const fallbackDesired = controller.resolveClipFallbackSize(entry);
  if (!known && !callerDesired && !fallbackDesired) {
    viewportOverrides.delete(tabKey);
    return;
  }
  const override = known ?? {
    ...{ webContentsId, callerDesired, fallbackDesired },
    ...{ pipeDirty: false, syncClearSeq: 0 },
  };
  Object.assign(override, { callerDesired, fallbackDesired });
  viewportOverrides.set(tabKey, override);
  if (!override.inFlight) {
    if (dropIfDone(controller, tabKey, override)) return;
    const wanted = wantedSize(override);
    if (wanted && keyOf(wanted) === override.appliedKey) return;
  }
  // A page that has crashed gets its size when it is back.
  if (entry.crashed) return;

  const earlier = override.inFlight ?? Promise.resolve();
  const step = earlier.catch(() => {}).then(() => settleSize(controller, entry, override));
  override.inFlight = step;
  try {
    await step;
  } finally {
    if (override.inFlight === step) override.inFlight = undefined;
  }
}

const overrideOf = (
  { viewportOverrides }: WcvZOrderController,
  { tabKey, webContentsId }: WcvTabEntry,
): WcvViewportOverride | undefined => {
  const override = viewportOverrides.get(tabKey);
  return override?.webContentsId === webContentsId ? override : undefined;
};

/** Forgets an override that wants nothing and has nothing left to undo. */
function dropIfDone(
  { viewportOverrides }: WcvZOrderController,
  tabKey: string,
  override: WcvViewportOverride,
): boolean {
  if (wantedSize(override) || override.appliedKey || override.pipeDirty) return false;
  if (viewportOverrides.get(tabKey) === override) viewportOverrides.delete(tabKey);
  return true;
}

async function settleSize(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  override: WcvViewportOverride,
): Promise<void> {
  const { guest, view, tabKey, parentWindow } = entry;
  const isCurrent = () =>
    !guest.isDestroyed() && controller.viewportOverrides.get(tabKey) === override;
  const readFallback = () => {
    override.fallbackDesired = controller.resolveClipFallbackSize(entry);
  };
  if (!isCurrent() || entry.crashed) return;
  readFallback();
  // The first document asks again.
  if (guest.getURL().trim() === '') markNothingApplied(override);
  if (dropIfDone(controller, tabKey, override) || guest.getURL().trim() === '') return;

  await controller.ensureCdpAttached(entry);
  if (entry.crashed) return;
  readFallback();
  if (!isCurrent()) return;
  const liveUrl = guest.getURL() || entry.lastUrl;
  if (override.callerDesired && controller.isProtectedTabUrl(entry, liveUrl)) {
    override.callerDesired = null;
  }

  const wanted = wantedSize(override);
  if (!wanted) {
    if (override.appliedKey || override.pipeDirty) {
      await clearSize(guest, override);
      await repaint(guest);
    }
    dropIfDone(controller, tabKey, override);
    return;
  }
  const key = keyOf(wanted);
  if (key === override.appliedKey) return;

  const { syncClearSeq } = override;
  override.pipeDirty = getHubClipView(parentWindow) !== undefined;
  try {
    const metrics = { ...wanted, deviceScaleFactor: 0, mobile: false };
    // In the end the engine gives the page the size back that it had before the first override. If
    // the view has another one by now, all begins afresh.
    const viewSize = keyOf(view.getBounds());
    if (viewSize !== override.viewSize) {
      guest.debugger.sendCommand('Emulation.clearDeviceMetricsOverride').catch(() => {});
      override.viewSize = viewSize;
    }
    await guest.debugger.sendCommand('Emulation.setDeviceMetricsOverride', metrics);
  } catch (error) {
    if (override.syncClearSeq === syncClearSeq && !override.appliedKey) override.pipeDirty = false;
    throw error;
  }
  readFallback();
  if (override.syncClearSeq !== syncClearSeq) {
    // A clear was sent later than this size, and holds.
    dropIfDone(controller, tabKey, override);
    return;
  }
  override.appliedKey = key;
  override.pipeDirty = false;
  if (!wantedSize(override)) {
    await clearSize(guest, override);
    dropIfDone(controller, tabKey, override);
  }
  await repaint(guest);
}

async function clearSize(guest: WebContents, override: WcvViewportOverride): Promise<void> {
  await guest.debugger.sendCommand('Emulation.clearDeviceMetricsOverride');
  markNothingApplied(override);
}

/** `mayRemain`: the engine may still have a size for the next document. */
export function markNothingApplied(override: WcvViewportOverride, mayRemain = false): void {
  override.pipeDirty = mayRemain && (override.pipeDirty || override.appliedKey !== undefined);
  override.appliedKey = undefined;
}

async function repaint(guest: WebContents): Promise<void> {
  if (guest.isDestroyed()) return;
  guest.invalidate();
  await pause(VIEWPORT_INVALIDATE_SETTLE_MS);
}

/** Takes back a caller's size. */
export function resetViewportOverride(controller: WcvZOrderController, entry: WcvTabEntry): void {
  if (!overrideOf(controller, entry)) return;
  controller.applyViewportOverride(entry, { caller: null }).catch(() => {});
}

/** At once, whatever the tab's other steps do: a sign-in page is about to come. */
export function clearClipProtectedIdpViewportSync(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
): void {
  const { guest, parentWindow } = entry;
  const override = overrideOf(controller, entry);
  if (!override || !getHubClipView(parentWindow) || guest.isDestroyed() || entry.crashed) return;
  override.callerDesired = null;
  if (!override.appliedKey && !override.pipeDirty) return;
  if (!guest.debugger.isAttached()) return;
  override.syncClearSeq++;
  markNothingApplied(override);
  guest.debugger
    .sendCommand('Emulation.clearDeviceMetricsOverride')
    .then(() => {
      if (!controller.disposed && !guest.isDestroyed() && !entry.crashed) guest.invalidate();
    })
    .catch(() => {});
}

/** The size of a page in a three-layer window that was never shown there: without one it can't paint. */
export function resolveClipFallbackSize(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
): Size | null {
  const { guest, parentWindow, shownInVisibleClip, appliedBoundsDip, boundsDip } = entry;
  if (!getHubClipView(parentWindow) || shownInVisibleClip || guest.isDestroyed()) return null;
  if (controller.isClipTabOnProtectedIdp(entry)) return null;
  const slot = [appliedBoundsDip, boundsDip].find(
    (size) => size && size.width > 0 && size.height > 0,
  );
  const { width, height } = slot ?? entry.lastNonZeroSize ?? DEFAULT_HIDDEN_WCV_BOUNDS;
  return { width, height };
}

export function isProtectedTabUrl(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  fallbackUrl: string,
): boolean {
  return getHubClipView(entry.parentWindow)
    ? controller.isClipTabOnProtectedIdp(entry)
    : isProtectedViewportOverrideUrl(fallbackUrl);
}

/** Whether the page is, or is about to be, one that always sees its true size. */
export function isClipTabOnProtectedIdp(
  { tabStates }: WcvZOrderController,
  entry: WcvTabEntry,
): boolean {
  const { guest, tabKey, webContentsId, lastUrl } = entry;
  if (guest.isDestroyed()) return false;
  const known = tabStates.get(tabKey);
  const rec = known?.webContentsId === webContentsId ? known : undefined;
  if (rec?.pendingMainFrameUrl && isProtectedViewportOverrideUrl(rec.pendingMainFrameUrl)) {
    return true;
  }
  return isProtectedViewportOverrideUrl(rec?.committedMainFrameUrl || lastUrl || guest.getURL());
}
