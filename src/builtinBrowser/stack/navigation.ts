/** Navigation of a tab by others than its own page. */
import {
  TRUSTED_OPENER_ORIGIN,
  validateWebviewNavigationUrl,
} from '../../guest/urls/navigationPolicy.ts';
import { isExternalOnlyAuthUrl } from '../../guest/urls/signInUrls.ts';
import { getHubCatcherView, getHubClipView } from '../../windows/registry.ts';
import type { WcvTabEntry } from '../tabs/tab.ts';
import type { WcvZOrderController } from '../zOrderController.ts';
import { isProtectedViewportOverrideUrl } from './viewportProtection.ts';

/** Whether the tab moved in its history. */
export function navigateGuestHistory(
  { registry }: WcvZOrderController,
  tabKey: string,
  direction: 'back' | 'forward',
): boolean {
  const entry = registry.getEntry(tabKey);
  if (!entry || entry.crashed || entry.guest.isDestroyed() || entry.guest.isCrashed()) return false;
  const history = entry.guest.navigationHistory;
  try {
    if (direction === 'back' && history.canGoBack()) history.goBack();
    else if (direction === 'forward' && history.canGoForward()) history.goForward();
    else return false;
    return true;
  } catch {
    return false;
  }
}

/** Loads an address. Whether that went well doesn't count, only whether the tab may go there. */
export async function navigate(
  controller: WcvZOrderController,
  tabKey: string,
  url: string,
): Promise<boolean> {
  const { registry } = controller;
  const entry = registry.getEntry(tabKey);
  if (!entry || entry.guest.isDestroyed()) return false;
  if (isExternalOnlyAuthUrl(url)) {
    registry.openExternalUrl(url).catch(() => {});
    return false;
  }
  if (!validateWebviewNavigationUrl(url, TRUSTED_OPENER_ORIGIN).allowed) return false;
  if (getHubClipView(entry.parentWindow)) {
    await navigateInClip(controller, entry, url);
    return true;
  }
  registry.noteExternalNavigation(tabKey, url);
  await entry.guest.loadURL(url).catch(() => {});
  return true;
}

/** Only the latest of several navigations says what the tab shows in the end. */
async function navigateInClip(
  controller: WcvZOrderController,
  entry: WcvTabEntry,
  url: string,
): Promise<void> {
  const { registry } = controller;
  const { tabKey, guest, webContentsId, parentWindow } = entry;
  const rec = controller.ensureRecord(entry);
  const generation = ++rec.clipNavGen;
  const commitsBefore = rec.clipCommitSeq;
  const isLatest = () => rec.webContentsId === webContentsId && rec.clipNavGen === generation;

  registry.noteExternalNavigation(tabKey, url);
  rec.pendingMainFrameUrl = url;
  controller.resetTabPinchState(rec);
  if (getHubCatcherView(parentWindow)) {
    rec.guestCssCursor = 'default';
    controller.catcherOf(parentWindow)?.syncCursor();
  }
  // A sign-in page may never paint in a size that it doesn't have.
  if (isProtectedViewportOverrideUrl(url)) {
    controller.clearClipProtectedIdpViewportSync(entry);
    controller.applyViewportOverride(entry, { caller: null }).catch(() => {});
  }

  const succeeded = await guest.loadURL(url).then(
    () => true,
    () => false,
  );
  if (isLatest()) {
    const committed = succeeded
      ? rec.clipCommitSeq === commitsBefore && !entry.lastLoadError && url
      : entry.lastLoadError?.validatedURL;
    if (committed) {
      rec.committedMainFrameUrl = committed;
      controller.bumpClipCommitSeq(entry, rec);
    }
    if (guest.isDestroyed() || !guest.isLoadingMainFrame()) rec.pendingMainFrameUrl = undefined;
  }
  if (!isLatest() || guest.isDestroyed()) return;
  registry.noteExternalNavigationSettled(tabKey, succeeded);
  await controller.applyViewportOverride(entry).catch(() => {});
}
