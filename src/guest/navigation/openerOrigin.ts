import type { WebContents, WebFrameMain } from 'electron';
import { isBlankPopupUrl } from '../urls/webOrigins.ts';

/**
 * The origin, or else the address, whose rights a guest's navigation or window has: "null" for an opaque
 * origin, undefined for a guest that hasn't shown a page yet. `windowRequest` is for a new window.
 */
export function getOpenerOrigin(
  guest: WebContents,
  windowRequest?: { referrer: { url: string } },
): string | undefined {
  const main = stateOf(guest.mainFrame) ?? { origin: '', url: guest.getURL() };
  // Electron doesn't tell which frame asks for a window, but it is the one that was clicked.
  const asking = windowRequest && guest.focusedFrame;
  const askingOrigin = asking && asking !== guest.mainFrame ? stateOf(asking)?.origin : undefined;
  const isBlank = isBlankPopupUrl(main.url);
  if (askingOrigin === 'null' || (main.origin === 'null' && !isBlank)) return 'null';
  if (askingOrigin) return askingOrigin;
  if (main.origin && main.origin !== 'null') return main.origin;
  return isBlank ? windowRequest?.referrer.url || undefined : main.url;
}

/** Undefined for a frame whose renderer process is gone: reading its members throws. */
function stateOf(frame: WebFrameMain) {
  try {
    return { origin: frame.origin, url: frame.url };
  } catch {
    return undefined;
  }
}
