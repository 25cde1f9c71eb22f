/** A tab's side of the one protocol session that all share who work on its page. */
import type { WebContents } from 'electron';
import { ensureGuestDebuggerAttached } from '../../guest/sharedDebugger.ts';
import { within } from '../../util/within.ts';
import { getHubClipView } from '../../windows/registry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import type { WcvZOrderTabRecord } from './zOrderState.ts';

/** A page that never had a document takes no command. */
const hasDocument = (guest: WebContents): boolean =>
  !guest.isDestroyed() && guest.getURL().trim() !== '';

/** Begins the session if need be, and asks for everything the tab needs of it. Never fails. */
export async function ensureCdpAttached(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
): Promise<void> {
  if (entry.crashed || entry.guest.isDestroyed()) return;
  const rec = controller.ensureRecord(entry);
  if (!hasDocument(entry.guest)) return;
  ensureGuestDebuggerAttached(entry.guest.debugger);
  if (!rec.cdpAttached) {
    rec.cdpAttachInFlight ??= enablePage(controller, entry.guest, rec);
    await rec.cdpAttachInFlight;
  }
  await controller.syncFileChooserInterception(entry, rec);
  await controller.syncFocusEmulation(entry, rec);
  await controller.syncDragInterception(entry, rec);
}

function enablePage(
  { pageEnableTimeoutMs }: WcvZOrderController,
  guest: WebContents,
  rec: WcvZOrderTabRecord,
): Promise<void> {
  const epoch = rec.cdpAttachEpoch;
  const enabled = guest.debugger.sendCommand('Page.enable').then(() => true);
  const attach = within(pageEnableTimeoutMs, enabled)
    .then((isEnabled = false) => {
      if (isEnabled && rec.cdpAttachEpoch === epoch && !guest.isDestroyed()) rec.cdpAttached = true;
    })
    // The next command tries again.
    .catch(() => {})
    .finally(() => {
      if (rec.cdpAttachInFlight === attach) rec.cdpAttachInFlight = undefined;
    });
  return attach;
}

/** The command's answer; nothing where no page is there to take it. */
export async function sendCdp(
  controller: WcvZOrderController,
  tabKey: string,
  method: string,
  params?: object,
): Promise<unknown> {
  const entry = controller.registry.getEntry(tabKey);
  if (!entry || !hasDocument(entry.guest)) return undefined;
  const { guest, parentWindow } = entry;
  await controller.ensureCdpAttached(entry);
  if (guest.isDestroyed()) return undefined;
  // Points and pictures are meant for the size that the page believes to have.
  if (getHubClipView(parentWindow) || controller.viewportOverrides.has(tabKey)) {
    await controller.applyViewportOverride(entry);
    if (guest.isDestroyed()) return undefined;
  }
  return guest.debugger.sendCommand(method, params);
}
