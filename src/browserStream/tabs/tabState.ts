/** The state of a tab as remote viewers are told. */
import { create } from '@bufbuild/protobuf';
import { type Size, screen } from 'electron';
import {
  type BrowserTabInfo,
  BrowserTabInfoSchema,
} from '../../actuator/proto/gen/browser_viewer_pb.js';
import type { WcvBrowserRegistry } from '../../builtinBrowser/browserRegistry.ts';
import { DEFAULT_HIDDEN_WCV_BOUNDS } from '../../builtinBrowser/tabs/contentSize.ts';
import type { WcvTabEntry } from '../../builtinBrowser/tabs/tab.ts';
import { getHubClipView, type HubWindow } from '../../windows/registry.ts';
import type { TabMeta } from '../capture/captureMessages.ts';
import { parseConversationTabKey } from '../wire/ids.ts';
import { MAX_BLOB_DIMENSION_PX, MAX_URL_BYTES } from '../wire/wireLimits.ts';
import { sanitizeControlFreeUtf8, sanitizeNulFreeUtf8 } from '../wire/wireText.ts';

const MAX_TAB_TITLE_BYTES = 4096;

/**
 * Both texts come from the page, so they are sanitized and held to a byte limit before they are
 * sent. `remoteControlGranted` is false whatever the tab's state, as nothing here knows about
 * viewers.
 */
export function readTabMeta(entry: WcvTabEntry): TabMeta {
  const { tabKey, url, title, canGoBack, canGoForward, isLoading } = entry.snapshot;
  const { width, height } = sizeOf(entry);
  return {
    tabId: tabKey,
    widthDip: width,
    heightDip: height,
    url: sanitizeControlFreeUtf8(url, MAX_URL_BYTES),
    title: sanitizeNulFreeUtf8(title, MAX_TAB_TITLE_BYTES),
    canGoBack,
    canGoForward,
    isLoading,
    isAgentStepActive: entry.isAgentStepActive,
    remoteControlGranted: false,
  };
}

/** `widthPx` and `heightPx` are in DIP, whatever their names say. */
export function buildBrowserTabInfo(
  registry: WcvBrowserRegistry,
  entry: WcvTabEntry,
): BrowserTabInfo {
  // Built on readTabMeta, so that both descriptions of a tab agree in size and in sanitized texts.
  const { tabId, url, title, isLoading, widthDip, heightDip } = readTabMeta(entry);
  return create(BrowserTabInfoSchema, {
    tabId,
    rootConversationId: parseConversationTabKey(tabId)?.rootConversationId,
    url,
    title,
    active: entry.visible,
    loading: isLoading,
    agentOwned: registry.isGuestAgentOwned(entry.webContentsId),
    widthPx: widthDip,
    heightPx: heightDip,
  });
}

/** The size at which the page lays out, in whole DIP, or the best guess. */
function sizeOf(entry: WcvTabEntry): Size {
  const { parentWindow, appliedBoundsDip, contentSizeDip, boundsDip, lastNonZeroSize } = entry;
  // The applied bounds count only while the window has a clip view.
  const applied = getHubClipView(parentWindow) ? appliedBoundsDip : undefined;
  const known = [applied, contentSizeDip, boundsDip, lastNonZeroSize, entry.view.getBounds()];
  // The first candidate wins whose shorter side rounds to at least 1: 800 × 0.4 is passed over,
  // since 0.4 rounds to 0, but 800 × 0.5 is taken.
  const size = known.find((each) => each && Math.round(Math.min(each.width, each.height)) > 0);
  const { width, height } = size ?? DEFAULT_HIDDEN_WCV_BOUNDS;
  // Each side is capped by itself, so a tab beyond the limit on one side is reported with another
  // aspect ratio.
  const sideOf = (length: number) => Math.min(Math.round(length), MAX_BLOB_DIMENSION_PX);
  return { width: sideOf(width), height: sideOf(height) };
}

export function displayScaleOf(window: HubWindow): number {
  // A destroyed window can't be asked for its bounds, as Electron would throw.
  if (window.isDestroyed()) return 1;
  return screen.getDisplayMatching(window.getBounds()).scaleFactor || 1;
}
